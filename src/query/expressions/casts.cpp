#include "query/expressions/casts.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "base/error.h"
#include "base/numbers.h"
#include "data/text.h"
#include "query/expressions/row_kernel.h"
#include "query/expressions/spelled_constant.h"

namespace quorvane {
namespace {

QUORVANE_HOT_LOOP void widen_all(const int32_t* from, int64_t count, int64_t* to) {
  for (int64_t i = 0; i < count; ++i) to[i] = from[i];
}

/// AVX2 cannot convert 64-bit integers to doubles. So each half of n + 2^63 is placed in the mantissa of a double whose
/// exponent gives it its original weight, and the offsets are subtracted. Only the last addition rounds.
QUORVANE_HOT_LOOP void widen_all(const int64_t* from, int64_t count, double* to) {
  for (int64_t i = 0; i < count; ++i) {
    uint64_t raised = from[i] ^ INT64_MIN;
    auto high = std::bit_cast<double>(std::bit_cast<uint64_t>(0x1p84) | raised >> 32);
    auto low = std::bit_cast<double>(std::bit_cast<uint64_t>(0x1p52) | (raised & UINT32_MAX));
    to[i] = high - (0x1p84 + 0x1p63 + 0x1p52) + low;
  }
}

template <class From, class To>
ArrayPtr widen(const Arguments& arguments) {
  FixedWriter<To> out(arguments.result_type, arguments.rows);
  widen_all(arguments[0].data()->GetValues<From>(1), arguments.rows, out.data());
  return out.finish(valid_in_all(arguments).buffer());
}

ArrayPtr relabel(const Arguments& arguments) {
  std::shared_ptr<arrow::ArrayData> data = arguments[0].data()->Copy();
  data->type = arguments.result_type;
  return arrow::MakeArray(data);
}

ArrayPtr to_text(const Arguments& arguments) {
  TextWriter out = text_writer_for(arguments);
  for (int64_t row = 0; row < arguments.rows; ++row) {
    if (arguments[0].IsNull(row))
      out.add_null();
    else
      out.add(array_value_to_string(arguments[0], row));
  }
  return out.finish();
}

template <class T>
void append_number(TextWriter& out, T number) {
  char* start = out.extend(kMaxNumberText);
  out.shorten(start + kMaxNumberText - write_number(start, number));
}

Text checked_text(Text bytes) {
  if (!is_utf8(bytes)) throw Error{ErrorKind::invalid_data, "Cannot use bytes that are not UTF-8 as text"};
  return bytes;
}

int64_t midnight(int32_t days) { return date_to_timestamp(days).value_or(days < 0 ? INT64_MIN : INT64_MAX); }

std::optional<int32_t> exact_days(int64_t number) {
  return std::in_range<int32_t>(number) ? std::optional<int32_t>(number) : std::nullopt;
}

std::optional<int32_t> exact_date(int64_t micros) {
  return micros % kMicrosPerDay == 0 ? exact_days(micros / kMicrosPerDay) : std::nullopt;
}

struct Conversion {
  Kind from, to;
  Kernel kernel;
};

const Conversion kConversions[] = {
    {Kind::boolean, Kind::integer, row_kernel([](bool value) -> int64_t { return value; })},
    {Kind::boolean, Kind::floating, row_kernel([](bool value) -> double { return value; })},
    {Kind::integer, Kind::boolean, row_kernel([](int64_t number) { return number != 0; })},
    {Kind::integer, Kind::floating, widen<int64_t, double>},
    {Kind::integer, Kind::text, row_kernel(append_number<int64_t>)},
    {Kind::integer, Kind::timestamp, relabel},
    {Kind::floating, Kind::integer, row_kernel([](double number) { return saturate<int64_t>(number); })},
    {Kind::floating, Kind::text, row_kernel(append_number<double>)},
    {Kind::text, Kind::timestamp, row_kernel(parse_timestamp_literal)},
    {Kind::bytes, Kind::text, row_kernel(checked_text)},
    {Kind::date, Kind::integer, widen<int32_t, int64_t>},
    {Kind::date, Kind::timestamp, row_kernel(midnight)},
    {Kind::timestamp, Kind::integer, relabel},
};

/// The exact conversions for the pairs where kConversions rounds or has no entry.
const Conversion kExactConversions[] = {
    {Kind::integer, Kind::floating, row_kernel(exact_float)},
    {Kind::integer, Kind::date, row_kernel(exact_days)},
    {Kind::floating, Kind::integer, row_kernel(exact_integer)},
    {Kind::text, Kind::date, row_kernel([](Text text) {
       std::optional<int64_t> micros = parse_timestamp_literal(text);
       return micros ? exact_date(*micros) : std::nullopt;
     })},
    {Kind::timestamp, Kind::date, row_kernel(exact_date)},
};

const Kernel* find_kernel(std::span<const Conversion> table, Kind from, Kind to) {
  auto found =
      std::ranges::find_if(table, [&](const Conversion& entry) { return entry.from == from && entry.to == to; });
  return found == table.end() ? nullptr : &found->kernel;
}

bool is_same_type(const arrow::DataType& a, const arrow::DataType& b) {
  return kind_of(a) == kind_of(b) && (kind_of(a) != Kind::other || a.Equals(b));
}

Kernel conversion(const arrow::DataType& from, const arrow::DataType& to) {
  if (const Kernel* kernel = find_kernel(kConversions, kind_of(from), kind_of(to))) return *kernel;
  if (kind_of(to) == Kind::text) return to_text;
  throw Error{ErrorKind::invalid_data, "Cannot convert ", type_name(from), " to ", type_name(to)};
}

ArrayPtr run(const Kernel& kernel, const ArrayPtr& array, const TypePtr& type) {
  CallContext context;
  return kernel(Arguments({array}, type, context));
}

bool text_is_true(Text text) {
  return std::ranges::any_of(std::array{"true", "t", "1", "yes"},
                             [&](Text word) { return equals_ignoring_case(text, word); });
}

template <class T>
Kernel number_from_text(std::string_view type) {
  return row_kernel([type](Text text) {
    if (std::optional<T> number = parse_number<T>(text)) return *number;
    throw Error{ErrorKind::invalid_data, "Invalid cast to ", type, " for value '", text, "'"};
  });
}

/// A type that CAST can produce. Every target also accepts text and integers.
struct CastTarget {
  DataType declared;
  std::string_view name;
  TypePtr type;
  Kernel from_text;
  std::vector<Kind> other_sources;
};

const CastTarget& cast_target(DataType declared) {
  static const CastTarget kTargets[] = {
      {DataType::boolean, "BOOL", arrow::boolean(), row_kernel(text_is_true), {Kind::boolean}},
      {DataType::int32, "INT32", arrow::int64(), number_from_text<int64_t>("INT32"), {Kind::floating}},
      {DataType::int64, "INT64", arrow::int64(), number_from_text<int64_t>("INT64"), {Kind::floating}},
      {DataType::float64, "FLOAT64", arrow::float64(), number_from_text<double>("FLOAT64"), {Kind::floating}},
      {DataType::string, "STRING", arrow::utf8(), nullptr, {Kind::floating, Kind::date, Kind::timestamp}},
  };
  auto found = std::ranges::find(kTargets, declared, &CastTarget::declared);
  if (found == std::end(kTargets))
    throw Error{ErrorKind::unsupported, "CAST to ", traits(declared).name, " not supported"};
  return *found;
}

}  // namespace

TypePtr common_type(std::span<const TypePtr> types) {
  if (std::ranges::any_of(types, [](const TypePtr& type) { return is_text(*type); })) return arrow::utf8();
  if (types.empty()) return arrow::int64();
  auto counts = [](Kind kind) { return kind == Kind::boolean || is_number(kind); };
  TypePtr common = types[0];
  for (const TypePtr& type : types) {
    Kind known = kind_of(*common), next = kind_of(*type);
    if (!is_same_type(*common, *type) && !(counts(known) && counts(next)) && !(is_temporal(known) && is_temporal(next)))
      throw Error{ErrorKind::invalid_data, "Cannot mix ",
                  type_name(*common),      " and ",
                  type_name(*type),        ": the values of one result need a common type"};
    if (next > known) common = type;
  }
  return common;
}

TypePtr common_type(std::span<const BoundPtr> expressions) {
  std::vector<TypePtr> types;
  for (const BoundPtr& expression : expressions)
    if (expression->kind() != Kind::null) types.push_back(expression->type());
  return common_type(types);
}

ArrayPtr convert(const ArrayPtr& array, const TypePtr& type) {
  if (is_same_type(*array->type(), *type)) return array;
  if (array->null_count() == array->length()) return make_null_array(type, array->length());
  return run(conversion(*array->type(), *type), array, type);
}

BoundPtr convert(BoundPtr operand, const TypePtr& type) {
  if (operand->kind() == Kind::null) return make_null(type);
  if (is_text(*type)) operand = as_spelled(std::move(operand));
  if (is_same_type(*operand->type(), *type)) return operand;
  Kernel kernel = conversion(*operand->type(), *type);
  return make_call(type, {std::move(operand)}, std::move(kernel));
}

ArrayPtr convert_exactly(const ArrayPtr& array, const TypePtr& type) {
  const Kernel* kernel = find_kernel(kExactConversions, kind_of(*array->type()), kind_of(*type));
  return kernel ? run(*kernel, array, type) : convert(array, type);
}

BoundPtr make_cast(BoundPtr operand, DataType declared) {
  const CastTarget& target = cast_target(declared);
  if (is_text(*target.type)) operand = as_spelled(std::move(operand));
  Kind source = operand->kind();
  if (source == Kind::text) return target.from_text ? make_call(target.type, {operand}, target.from_text) : operand;
  if (source != Kind::null && source != Kind::integer && !std::ranges::count(target.other_sources, source))
    throw Error{ErrorKind::invalid_data, "Cannot cast to ", target.name};
  return convert(std::move(operand), target.type);
}

BoundPtr try_convert_to_text(BoundPtr operand) {
  operand = as_spelled(std::move(operand));
  Kind kind = operand->kind();
  return kind == Kind::text || kind == Kind::null || is_temporal(kind) ? convert(std::move(operand), arrow::utf8())
                                                                       : nullptr;
}

}  // namespace quorvane
