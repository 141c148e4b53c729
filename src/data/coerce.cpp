#include "data/coerce.h"

#include <arrow/array.h>
#include <arrow/buffer.h>

#include <algorithm>
#include <cmath>

#include "base/bytes.h"
#include "base/error.h"
#include "base/function_ref.h"
#include "base/numbers.h"
#include "data/array_writer.h"
#include "data/cell.h"
#include "data/text.h"
#include "data/text_column.h"

namespace quorvane {
namespace {

// Refusals

std::string_view sql_type_name(const Value& value) {
  using enum DataType;
  static constexpr std::array<DataType, kValueKindCount> kTypeOfKind = {
      null,    boolean, int8,   int16,  int32, int64,  uint8, uint16,    uint32, uint64,
      float32, float64, string, binary, blob,  binary, json,  timestamp, date,   array};
  return traits(kTypeOfKind[static_cast<size_t>(value.kind())]).sql_name;
}

[[noreturn]] void refuse(const Value& value, const Column& column) {
  constexpr ErrorKind kind = ErrorKind::invalid_input;
  std::string_view given = sql_type_name(value);
  if (is_integer(column.type))
    throw Error{kind, "Cannot safely assign ", given, " to integer column '", column.name, "'"};
  if (is_float(column.type)) throw Error{kind, "Cannot assign ", given, " to numeric column '", column.name, "'"};
  if (column.type == ColumnType::boolean) throw Error{kind, "Column '", column.name, "' requires BOOL"};
  std::string_view wanted = traits(traits(column.type).presented_as).sql_name;
  throw Error{kind, "Cannot assign ", given, " to ", wanted, " column '", column.name, "'"};
}

template <class T>
T or_refuse(std::optional<T> converted, const Value& value, const Column& column) {
  if (!converted) refuse(value, column);
  return *std::move(converted);
}

// Conversions of one non-NULL cell. They return nothing if the value cannot be converted.

std::optional<int64_t> signed_integer(const Value& value) {
  if (!value.is_integer() || (value.is_unsigned() && value.as_int64() < 0)) return std::nullopt;
  return value.as_int64();
}

std::optional<int64_t> to_integer(const Value& value) {
  if (value.kind() == ValueKind::date || value.kind() == ValueKind::timestamp) return value.as_int64();
  if (!value.is_float()) return signed_integer(value);
  double number = value.as_double();
  if (number >= -0x1p63 && number < 0x1p63) return saturate<int64_t>(number);
  return std::nullopt;
}

std::optional<int64_t> to_days(const Value& value) {
  if (value.kind() == ValueKind::date) return value.as_int64();
  if (value.kind() == ValueKind::timestamp) return timestamp_to_date(value.as_int64());
  if (value.is_string()) return parse_date_days(value.as_bytes());
  std::optional<int64_t> days = signed_integer(value);
  return days && std::in_range<int32_t>(*days) ? days : std::nullopt;
}

std::optional<int64_t> to_microseconds(const Value& value) {
  if (value.kind() == ValueKind::timestamp) return value.as_int64();
  if (value.kind() == ValueKind::date) return date_to_timestamp(static_cast<int32_t>(value.as_int64()));
  return value.is_string() ? parse_timestamp_micros(value.as_bytes()) : signed_integer(value);
}

bool holds_bytes(const Value& value) {
  return value.kind() >= ValueKind::binary && value.kind() <= ValueKind::fixed_list;
}

std::optional<std::string> to_text(const Value& value) {
  if (holds_bytes(value)) return std::nullopt;
  if (value.kind() == ValueKind::date) return date_to_text(static_cast<int32_t>(value.as_int64()));
  if (value.kind() == ValueKind::timestamp) return timestamp_to_text(value.as_int64());
  return value_to_text(value);
}

/// Returns the float32 bytes of a vector that is given as text or as an array of numbers.
std::optional<std::string> to_vector_bytes(const Value& value) {
  if (value.is_string()) {
    auto elements = parse_vector_literal(value.as_bytes());
    return elements ? std::optional(Value::fixed_list(*elements).as_bytes()) : std::nullopt;
  }
  if (value.kind() != ValueKind::array) return std::nullopt;
  ByteWriter bytes;
  for (const Value& element : value.as_array()) {
    if (!element.is_number()) return std::nullopt;
    bytes.write<float>(static_cast<float>(element.to_double()));
  }
  return bytes.finish();
}

// Coercion of one non-NULL cell for each physical type. These throw if the value cannot be converted.

bool coerce_boolean(const Value& value, const Column& column) {
  if (value.kind() != ValueKind::boolean) refuse(value, column);
  return value.as_bool();
}

int64_t coerce_int64(const Value& value, const Column& column) {
  if (column.type == ColumnType::null)
    throw Error{ErrorKind::invalid_input, "Column '", column.name, "' has the type Null and holds no values"};
  if (column.type == ColumnType::date) return or_refuse(to_days(value), value, column);
  if (column.type == ColumnType::timestamp) return or_refuse(to_microseconds(value), value, column);
  return or_refuse(to_integer(value), value, column);
}

double coerce_float64(const Value& value, const Column& column) {
  if (!value.is_number()) refuse(value, column);
  return value.to_double();
}

/// Handles text, byte and vector columns. The result points into the value or into `converted`.
std::string_view coerce_bytes(const Value& value, const Column& column, std::string& converted) {
  if (is_text(column.type)) {
    if (value.is_string()) return value.as_bytes();
    return converted = or_refuse(to_text(value), value, column);
  }
  if (column.type == ColumnType::blob && (!holds_bytes(value) || value.kind() == ValueKind::fixed_list))
    refuse(value, column);
  if (holds_bytes(value)) return value.as_bytes();
  return converted = or_refuse(to_vector_bytes(value), value, column);
}

/// Returns the dimension of a vector, which must be the `expected` one unless that is 0.
uint32_t check_dimension(std::string_view bytes, uint32_t expected, const Column& column, int64_t row) {
  if (bytes.empty() || bytes.size() % sizeof(float) != 0)
    throw Error{ErrorKind::invalid_input, "Vector column '", column.name, "' requires non-empty float32 vectors"};
  size_t dimension = bytes.size() / sizeof(float);
  if (expected != 0 && dimension != expected)
    throw Error{ErrorKind::invalid_input,
                "Vector column '",
                column.name,
                "' dimension mismatch: expected ",
                expected,
                ", got ",
                dimension,
                " at row ",
                row};
  return static_cast<uint32_t>(dimension);
}

// Many cells

/// Gives the cell of a row, valid until the next call.
using Cells = FunctionRef<const Value&(int64_t row)>;

ArrayPtr coerce_booleans(Cells cells, int64_t rows, const Column& column) {
  BoolWriter writer(rows);
  for (int64_t row = 0; row < rows; ++row) {
    const Value& cell = cells(row);
    if (cell.is_null())
      writer.set_null(row);
    else
      writer.set(row, coerce_boolean(cell, column));
  }
  return writer.finish();
}

template <class Stored, auto coerce_cell>
ArrayPtr coerce_numbers(Cells cells, int64_t rows, const Column& column) {
  FixedWriter<Stored> writer(column.arrow_type(), rows);
  for (int64_t row = 0; row < rows; ++row) {
    if (const Value& cell = cells(row); cell.is_null())
      writer.set_null(row);
    else
      writer[row] = static_cast<Stored>(coerce_cell(cell, column));
  }
  return writer.finish();
}

/// Gives bytes the 64-bit offsets of a blob column, without copying them.
ArrayPtr as_blobs(const ArrayPtr& array) {
  if (array->type_id() == arrow::Type::LARGE_BINARY) return array;
  auto data = array->data()->Copy();
  int64_t count = data->offset + data->length + 1;
  BufferPtr offsets = allocate_buffer(count * sizeof(int64_t));
  std::copy_n(data->GetValues<int32_t>(1, 0), count, offsets->mutable_data_as<int64_t>());
  data->type = arrow::large_binary();
  data->buffers[1] = std::move(offsets);
  return arrow::MakeArray(data);
}

ArrayPtr coerce_byte_strings(Cells cells, int64_t rows, const Column& column) {
  TextWriter writer(rows);
  std::string converted;
  for (int64_t row = 0; row < rows; ++row) {
    const Value& cell = cells(row);
    if (cell.is_null())
      writer.add_null();
    else
      writer.add(coerce_bytes(cell, column, converted));
  }
  if (is_text(column.type)) return writer.finish();
  return column.type == ColumnType::blob ? as_blobs(writer.finish_bytes()) : writer.finish_bytes();
}

ArrayPtr coerce_vectors(Cells cells, int64_t rows, const Column& column) {
  uint32_t dimension = column.dimension;
  BufferPtr elements;
  NullMarks nulls(rows);
  std::string converted;
  for (int64_t row = 0; row < rows; ++row) {
    const Value& cell = cells(row);
    if (cell.is_null()) {
      nulls.mark(row);
      continue;
    }
    std::string_view bytes = coerce_bytes(cell, column, converted);
    dimension = check_dimension(bytes, dimension, column, row);
    if (!elements) {
      elements = allocate_buffer(rows * bytes.size());
      std::fill_n(elements->mutable_data(), rows * bytes.size(), 0);
    }
    bytes.copy(elements->mutable_data_as<char>() + row * bytes.size(), bytes.size());
  }
  if (!elements) return make_null_array(column.arrow_type(), rows);
  return std::make_shared<arrow::FixedSizeListArray>(arrow_type_of(column.type, dimension), rows,
                                                     make_array(arrow::float32(), rows * dimension, elements),
                                                     nulls.validity());
}

ArrayPtr coerce_cells(Cells cells, int64_t rows, const Column& column) {
  switch (traits(column.type).physical) {
    case PhysicalType::boolean:
      return coerce_booleans(cells, rows, column);
    case PhysicalType::int64:
      if (column.type == ColumnType::date) return coerce_numbers<int32_t, coerce_int64>(cells, rows, column);
      return coerce_numbers<int64_t, coerce_int64>(cells, rows, column);
    case PhysicalType::float64:
      return coerce_numbers<double, coerce_float64>(cells, rows, column);
    case PhysicalType::bytes:
      return coerce_byte_strings(cells, rows, column);
    case PhysicalType::vector:
      break;
  }
  return coerce_vectors(cells, rows, column);
}

/// Returns the array if the column accepts it without converting each cell, and null otherwise.
ArrayPtr coerce_without_copy(const ArrayPtr& array, const Column& column) {
  const arrow::DataType& type = *array->type();
  if (column.type == ColumnType::null) return nullptr;
  if (is_text(column.type)) return is_text(type) ? array : nullptr;
  if (column.type == ColumnType::binary) return is_bytes(type) ? array : nullptr;
  if (column.type == ColumnType::blob)
    return is_bytes(type) && type.id() != arrow::Type::DICTIONARY ? as_blobs(array) : nullptr;
  if (is_vector(column.type)) {
    if (type.id() != arrow::Type::FIXED_SIZE_LIST) return nullptr;
    uint32_t dimension =
        column.dimension ? column.dimension : static_cast<const arrow::FixedSizeListType&>(type).list_size();
    return type.Equals(*arrow_type_of(column.type, dimension)) ? array : nullptr;
  }
  return type.Equals(*column.arrow_type()) ? array : nullptr;
}

}  // namespace

ArrayPtr coerce(const ArrayPtr& array, const Column& column) {
  if (ArrayPtr whole = coerce_without_copy(array, column)) return whole;
  Value cell;
  return coerce_cells([&](int64_t row) -> const Value& { return cell = value_from_array(*array, row); },
                      array->length(), column);
}

ArrayPtr coerce(std::span<const Value> cells, const Column& column, size_t stride) {
  return coerce_cells([&](int64_t row) -> const Value& { return cells[row * stride]; }, divide_up(cells.size(), stride),
                      column);
}

ArrayPtr coerce_repeated(const Value& value, int64_t rows, const Column& column) {
  Value cell = coerce(value, column);
  return coerce_cells([&](int64_t) -> const Value& { return cell; }, rows, column);
}

Value coerce(const Value& value, const Column& column) {
  if (value.is_null()) return value;
  std::string converted;
  switch (traits(column.type).physical) {
    case PhysicalType::boolean:
      return Value::boolean(coerce_boolean(value, column));
    case PhysicalType::int64:
      if (column.type == ColumnType::date) return Value::integer(ValueKind::date, coerce_int64(value, column));
      if (column.type == ColumnType::timestamp) return Value::timestamp(coerce_int64(value, column));
      return Value::int64(coerce_int64(value, column));
    case PhysicalType::float64:
      return Value::float64(coerce_float64(value, column));
    case PhysicalType::bytes: {
      auto make = is_text(column.type) ? Value::string : column.type == ColumnType::blob ? Value::blob : Value::binary;
      return make(std::string(coerce_bytes(value, column, converted)));
    }
    case PhysicalType::vector:
      break;
  }
  std::string_view bytes = coerce_bytes(value, column, converted);
  check_dimension(bytes, column.dimension, column, 0);
  return Value::fixed_list(std::string(bytes));
}

}  // namespace quorvane
