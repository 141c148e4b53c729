#include "server/postgres/rows.h"

#include <arrow/array.h>
#include <arrow/compute/cast.h>
#include <arrow/record_batch.h>

#include <algorithm>

#include "base/error.h"
#include "base/numbers.h"
#include "data/text.h"
#include "server/postgres/big_endian.h"

namespace quorvane::postgres {
namespace {

/// Appends a cell that is not NULL, without its length.
using Encoder = void (*)(const arrow::Array&, int64_t row, std::string& out);

template <class T>
T cell(const arrow::Array& array, int64_t row) {
  return array.data()->GetValues<T>(1)[row];
}

template <class ArrayType>
auto view(const arrow::Array& array, int64_t row) {
  return static_cast<const ArrayType&>(array).GetView(row);
}

void bool_text(const arrow::Array& array, int64_t row, std::string& out) {
  out += view<arrow::BooleanArray>(array, row) ? 't' : 'f';
}

void bool_binary(const arrow::Array& array, int64_t row, std::string& out) {
  out += static_cast<char>(view<arrow::BooleanArray>(array, row));
}

template <class T, class Written = T>
void number_text(const arrow::Array& array, int64_t row, std::string& out) {
  char text[kMaxNumberText];
  out.append(text, write_number<Written>(text, cell<T>(array, row)) - text);
}

template <class T, class Wire>
void number_binary(const arrow::Array& array, int64_t row, std::string& out) {
  const T number = cell<T>(array, row);
  if constexpr (std::is_unsigned_v<T>) {
    if (!std::in_range<Wire>(number))
      throw Error{ErrorKind::invalid_data, number, " is too large for the binary form of ",
                  pg_type_for_arrow(*array.type()).name, ": ask for results in text format"};
  }
  append_big_endian<Wire>(out, number);
}

void date_text(const arrow::Array& array, int64_t row, std::string& out) {
  out += date_to_text(cell<int32_t>(array, row));
}

void timestamp_text(const arrow::Array& array, int64_t row, std::string& out) {
  const std::string text = timestamp_to_text(cell<int64_t>(array, row));
  const bool has_fraction = text.find('.') != text.npos;
  out.append(text, 0, has_fraction ? text.find_last_not_of('0') + 1 : text.size());
}

/// A time too early to be counted from PostgreSQL's epoch becomes the lowest number, which there means -infinity.
template <class T, T epoch>
void time_binary(const arrow::Array& array, int64_t row, std::string& out) {
  append_big_endian<T>(out, std::max<T>(cell<T>(array, row), std::numeric_limits<T>::min() + epoch) - epoch);
}

template <class ArrayType>
void raw_bytes(const arrow::Array& array, int64_t row, std::string& out) {
  out += view<ArrayType>(array, row);
}

template <class ArrayType>
void hex_bytes(const arrow::Array& array, int64_t row, std::string& out) {
  constexpr char kDigits[] = "0123456789abcdef";
  out += "\\x";
  for (const unsigned char byte : view<ArrayType>(array, row)) out += {kDigits[byte >> 4], kDigits[byte & 15]};
}

void rendered(const arrow::Array& array, int64_t row, std::string& out) { out += array_value_to_string(array, row); }

struct WireType {
  arrow::Type::type arrow_id;
  const PgType& pg_type;
  Encoder text, binary;
};

using Id = arrow::Type;

constexpr WireType kWireTypes[] = {
    {Id::INT64, kInt8, number_text<int64_t>, number_binary<int64_t, int64_t>},
    {Id::STRING, kVarchar, raw_bytes<arrow::StringArray>, raw_bytes<arrow::StringArray>},
    {Id::LARGE_STRING, kVarchar, raw_bytes<arrow::LargeStringArray>, raw_bytes<arrow::LargeStringArray>},
    {Id::DOUBLE, kFloat8, number_text<double>, number_binary<double, double>},
    {Id::FLOAT, kFloat4, number_text<float>, number_binary<float, float>},
    {Id::BOOL, kBool, bool_text, bool_binary},
    {Id::DATE32, kDate, date_text, time_binary<int32_t, kEpochDays>},
    {Id::TIMESTAMP, kTimestamp, timestamp_text, time_binary<int64_t, kEpochMicros>},
    {Id::BINARY, kBytea, hex_bytes<arrow::BinaryArray>, raw_bytes<arrow::BinaryArray>},
    {Id::LARGE_BINARY, kBytea, hex_bytes<arrow::LargeBinaryArray>, raw_bytes<arrow::LargeBinaryArray>},
    {Id::INT8, kInt2, number_text<int8_t, int64_t>, number_binary<int8_t, int16_t>},
    {Id::INT16, kInt2, number_text<int16_t, int64_t>, number_binary<int16_t, int16_t>},
    {Id::INT32, kInt4, number_text<int32_t, int64_t>, number_binary<int32_t, int32_t>},
    {Id::UINT8, kInt2, number_text<uint8_t, int64_t>, number_binary<uint8_t, int16_t>},
    {Id::UINT16, kInt2, number_text<uint16_t, int64_t>, number_binary<uint16_t, int16_t>},
    {Id::UINT32, kInt4, number_text<uint32_t, int64_t>, number_binary<uint32_t, int32_t>},
    {Id::UINT64, kInt8, number_text<uint64_t>, number_binary<uint64_t, int64_t>},
};

constexpr WireType kAnyOtherType = {Id::NA, kVarchar, rendered, rendered};

/// Returns the type that an array must be cast to before it is encoded, or null.
TypePtr cast_for_wire(const arrow::DataType& type) {
  if (type.id() == Id::HALF_FLOAT) return arrow::float32();
  if (type.id() == Id::DATE64) return arrow::date32();
  if (type.id() == Id::TIMESTAMP && static_cast<const arrow::TimestampType&>(type).unit() != arrow::TimeUnit::MICRO)
    return arrow::timestamp(arrow::TimeUnit::MICRO);
  return nullptr;
}

const WireType& wire_type_of(const arrow::DataType& type) {
  const TypePtr cast = cast_for_wire(type);
  auto found = std::ranges::find(kWireTypes, cast ? cast->id() : type.id(), &WireType::arrow_id);
  return found == std::end(kWireTypes) ? kAnyOtherType : *found;
}

uint16_t column_count(int columns) {
  if (columns > INT16_MAX)
    throw Error{ErrorKind::unsupported, "A result can have at most ", INT16_MAX, " columns: select fewer"};
  return columns;
}

}  // namespace

const PgType& pg_type_for_arrow(const arrow::DataType& type) { return wire_type_of(type).pg_type; }

BackendMessage row_description(const arrow::Schema& schema, const Formats& formats) {
  constexpr uint32_t kNoTable = 0, kNoModifier = -1;
  constexpr uint16_t kNoAttribute = 0;
  BackendMessage message(Backend::row_description);
  message.int16(column_count(schema.num_fields()));
  for (int i = 0; i < schema.num_fields(); ++i) {
    const PgType& type = pg_type_for_arrow(*schema.field(i)->type());
    message.string(schema.field(i)->name()).int32(kNoTable).int16(kNoAttribute);
    message.int32(type.oid).int16(type.size).int32(kNoModifier).int16(static_cast<uint16_t>(formats[i]));
  }
  return message;
}

struct RowEncoder::EncodedColumn {
  ArrayPtr values;
  bool has_nulls;
  Encoder encode;
};

RowEncoder::RowEncoder(const arrow::RecordBatch& batch, const Formats& formats) {
  columns_.reserve(column_count(batch.num_columns()));
  for (ArrayPtr values : batch.columns()) {
    if (const TypePtr type = cast_for_wire(*values->type()))
      values = take(arrow::compute::Cast(*values, type, arrow::compute::CastOptions::Unsafe()));
    const WireType& wire = wire_type_of(*values->type());
    const Encoder encode = formats[columns_.size()] == Format::binary ? wire.binary : wire.text;
    columns_.push_back({values, values->null_count() > 0, encode});
  }
}

RowEncoder::~RowEncoder() = default;

std::string RowEncoder::encode(int64_t first, int64_t end) const {
  constexpr size_t kTypicalCellBytes = 16;
  std::string output;
  output.reserve((end - first) * (columns_.size() + 1) * kTypicalCellBytes);
  for (int64_t row = first; row < end; ++row) append_row(row, output);
  return output;
}

void RowEncoder::append_row(int64_t row, std::string& output) const {
  constexpr int32_t kNull = -1;
  const size_t start = output.size();
  output += static_cast<char>(Backend::data_row);
  append_big_endian<int32_t>(output, 0);
  append_big_endian<uint16_t>(output, columns_.size());
  for (const auto& [values, has_nulls, encode] : columns_) {
    append_big_endian<int32_t>(output, kNull);
    if (has_nulls && values->IsNull(row)) continue;
    const size_t cell_start = output.size();
    encode(*values, row, output);
    store_big_endian<int32_t>(&output[cell_start - sizeof(int32_t)], output.size() - cell_start);
  }
  const size_t length = output.size() - start - 1;
  if (length > INT32_MAX) throw Error{ErrorKind::unsupported, "A row of 2 GiB cannot be sent: select less of it"};
  store_big_endian<int32_t>(&output[start + 1], length);
}

}  // namespace quorvane::postgres
