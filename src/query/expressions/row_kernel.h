// Makes a kernel from a function of one row. The argument and result types are deduced from that function.
//
// Parameters are int64_t, int32_t, double, bool or Text. A row where one of them is NULL gives NULL without a
// call, unless that parameter is a std::optional. The result is one of the same types or a std::string, perhaps
// in a std::optional. A function that builds its text piece by piece takes a TextWriter& first and appends to
// it; if it returns a bool, false means NULL.
//
// The function is copied for each block, so it may keep scratch state.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <tuple>

#include "data/text_column.h"
#include "query/expressions/kernel.h"

namespace quorvane {

using Text = std::string_view;

/// Reads the cells of an argument; a single value serves for every row.
template <class T>
class Cells {
 public:
  explicit Cells(const arrow::Array& array)
      : array_(array), values_(array.data()->GetValues<T>(1)), row_mask_(array.length() == 1 ? 0 : -1) {}

  bool is_null(int64_t row) const { return array_.IsNull(row & row_mask_); }
  T operator[](int64_t row) const { return values_[row & row_mask_]; }

 private:
  const arrow::Array& array_;
  const T* values_;
  int64_t row_mask_;
};

template <>
class Cells<bool> {
 public:
  explicit Cells(const arrow::Array& array)
      : array_(static_cast<const arrow::BooleanArray&>(array)), row_mask_(array.length() == 1 ? 0 : -1) {}

  bool operator[](int64_t row) const { return array_.Value(row & row_mask_); }

 private:
  const arrow::BooleanArray& array_;
  int64_t row_mask_;
};

template <>
class Cells<Text> {
 public:
  explicit Cells(const arrow::Array& array) : texts_(array), row_mask_(array.length() == 1 ? 0 : -1) {}

  bool is_null(int64_t row) const { return texts_.is_null(row & row_mask_); }
  Text operator[](int64_t row) const { return texts_[row & row_mask_]; }

 private:
  TextColumn texts_;
  int64_t row_mask_;
};

template <class T>
class Cells<std::optional<T>> {
 public:
  explicit Cells(const arrow::Array& array) : cells_(array) {}

  std::optional<T> operator[](int64_t row) const {
    return cells_.is_null(row) ? std::nullopt : std::optional<T>(cells_[row]);
  }

 private:
  Cells<T> cells_;
};

template <class T>
inline constexpr bool kIsOptional = false;
template <class T>
inline constexpr bool kIsOptional<std::optional<T>> = true;

/// Collects the results of a kernel, row after row.
template <class T>
struct ResultWriter {
  static TypePtr type() { return std::is_integral_v<T> ? arrow::int64() : arrow::float64(); }
  explicit ResultWriter(const Arguments& arguments) : out(arguments.result_type, arguments.rows) {}
  void add(int64_t row, T value) { out[row] = value; }
  void add_null(int64_t row) { out.set_null(row); }

  FixedWriter<T> out;
};

template <>
struct ResultWriter<bool> {
  static TypePtr type() { return arrow::boolean(); }
  explicit ResultWriter(const Arguments& arguments) : out(arguments.rows) {}
  void add(int64_t row, bool value) { out.set(row, value); }
  void add_null(int64_t row) { out.set_null(row); }

  BoolWriter out;
};

template <>
struct ResultWriter<Text> {
  static TypePtr type() { return arrow::utf8(); }
  explicit ResultWriter(const Arguments& arguments) : out(text_writer_for(arguments)) {}
  void add(int64_t, Text value) { out.add(value); }
  void add_null(int64_t) { out.add_null(); }

  TextWriter out;
};

template <>
struct ResultWriter<std::string> : ResultWriter<Text> {
  using ResultWriter<Text>::ResultWriter;
};

template <class T>
struct ResultWriter<std::optional<T>> : ResultWriter<T> {
  using ResultWriter<T>::ResultWriter;
  void add(int64_t row, const std::optional<T>& value) {
    if (value)
      ResultWriter<T>::add(row, *value);
    else
      this->add_null(row);
  }
};

/// Deduces the parameters of a function of one row, and how its result is written.
template <class Signature>
struct RowFunction;

template <class Result, class... P>
struct RowFunction<std::function<Result(P...)>> {
  using Writer = ResultWriter<Result>;
  using Parameters = std::tuple<P...>;

  static void call(auto& function, Writer& writer, int64_t row, P... cells) { writer.add(row, function(cells...)); }
};

template <class Result, class... P>
struct RowFunction<std::function<Result(TextWriter&, P...)>> {
  using Writer = ResultWriter<Text>;
  using Parameters = std::tuple<P...>;

  static void call(auto& function, Writer& writer, int64_t, P... cells) {
    if constexpr (std::is_void_v<Result>) {
      function(writer.out, cells...);
    } else if (!function(writer.out, cells...)) {
      return writer.out.add_null();
    }
    writer.out.end_cell();
  }
};

template <class F>
using RowFunctionOf = RowFunction<decltype(std::function(std::declval<F>()))>;

/// Takes the cells by value: no store to the result can then alias them, so they stay in registers.
template <class F, class... P>
[[gnu::noinline]] void write_rows(F& function, int64_t rows, const uint64_t* valid,
                                  typename RowFunctionOf<F>::Writer& writer, const Cells<P>... cells) {
  for (int64_t row = 0; row < rows; ++row) {
    if (get_bit(valid, row)) [[likely]]
      RowFunctionOf<F>::call(function, writer, row, cells[row]...);
    else
      writer.add_null(row);
  }
}

template <class F, class... P, size_t... I>
ArrayPtr run_rows(F function, const Arguments& arguments, std::tuple<P...>*, std::index_sequence<I...>) {
  Bitmap valid(arguments.rows, true);
  ((kIsOptional<P> ? void() : clear_null_bits(arguments[I], arguments.rows, valid.words())), ...);
  typename RowFunctionOf<F>::Writer writer(arguments);
  write_rows(function, arguments.rows, valid.words(), writer, Cells<P>(arguments[I])...);
  return writer.out.finish();
}

template <class F>
ArrayPtr run_rows(F function, const Arguments& arguments) {
  using Parameters = typename RowFunctionOf<F>::Parameters;
  return run_rows(std::move(function), arguments, static_cast<Parameters*>(nullptr),
                  std::make_index_sequence<std::tuple_size_v<Parameters>>());
}

template <class F>
Kernel row_kernel(F function) {
  return [function](const Arguments& arguments) { return run_rows(function, arguments); };
}

}  // namespace quorvane
