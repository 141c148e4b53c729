#include "storage/side_files/delta_file.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>

#include "base/assert.h"
#include "base/bytes.h"
#include "base/error.h"
#include "data/text_column.h"

namespace quorvane {
namespace {

constexpr DeltaGroup kGroups[] = {DeltaGroup::integers, DeltaGroup::floats, DeltaGroup::texts, DeltaGroup::booleans};

std::optional<DeltaGroup> group_of(ColumnType type) {
  if (is_integer(type) || type == ColumnType::timestamp || type == ColumnType::date) return DeltaGroup::integers;
  if (is_float(type)) return DeltaGroup::floats;
  if (is_text(type)) return DeltaGroup::texts;
  if (type == ColumnType::boolean) return DeltaGroup::booleans;
  return std::nullopt;
}

void write_values(ByteWriter& out, const arrow::Array& array, DeltaGroup group) {
  int64_t rows = array.length();
  if (group == DeltaGroup::texts) {
    TextColumn texts(array);
    for (int64_t row = 0; row < rows; ++row) out.sized_bytes<uint32_t>(texts[row]);
  } else if (group == DeltaGroup::booleans) {
    for (int64_t row = 0; row < rows; ++row)
      out.write<uint8_t>(static_cast<const arrow::BooleanArray&>(array).Value(row));
  } else if (array.type_id() == arrow::Type::DATE32) {
    for (int32_t day : std::span(array.data()->GetValues<int32_t>(1), rows)) out.write<int64_t>(day);
  } else {
    out.bytes({reinterpret_cast<const char*>(array.data()->GetValues<int64_t>(1)), rows * sizeof(int64_t)});
  }
}

void write_value(ByteWriter& out, const Value& value, DeltaGroup group) {
  switch (group) {
    case DeltaGroup::integers:
      return out.write<int64_t>(value.as_int64());
    case DeltaGroup::floats:
      return out.write<double>(value.as_double());
    case DeltaGroup::texts:
      return out.sized_bytes<uint32_t>(value.as_bytes());
    case DeltaGroup::booleans:
      return out.write<uint8_t>(value.as_bool());
  }
}

template <class WriteColumn>
std::string encode_record(std::span<const RowId> ids, const TableSchema& schema, WriteColumn write_column) {
  ByteWriter out;
  out.reserve(32 * schema.columns.size() + 8 * ids.size() * (schema.columns.size() + 1));
  out.write<uint64_t>(ids.size());
  out.bytes({reinterpret_cast<const char*>(ids.data()), ids.size_bytes()});
  for (DeltaGroup group : kGroups) {
    const size_t count_at = out.size();
    uint32_t count = 0;
    out.write<uint32_t>(count);
    for (int i = 0; i < std::ssize(schema.columns); ++i) {
      if (group_of(schema.columns[i].type) != group) continue;
      out.sized_bytes<uint16_t>(schema.columns[i].name);
      write_column(out, i, group);
      ++count;
    }
    out.patch<uint32_t>(count_at, count);
  }
  return out.finish();
}

std::string_view skip_values(ByteReader& in, DeltaGroup group, uint64_t rows) {
  if (group != DeltaGroup::texts) return in.bytes(rows, group == DeltaGroup::booleans ? 1 : 8);
  std::string_view start = in.rest();
  for (uint64_t row = 0; row < rows; ++row) in.sized_bytes<uint32_t>();
  return start.substr(0, start.size() - in.left());
}

Value read_value(ByteReader& in, DeltaGroup group) {
  if (group == DeltaGroup::integers) return Value::int64(in.read<int64_t>());
  if (group == DeltaGroup::floats) return Value::float64(in.read<double>());
  if (group == DeltaGroup::booleans) return Value::boolean(in.read<uint8_t>());
  std::string_view text = in.sized_bytes<uint32_t>();
  return Value::string(is_utf8(text) ? std::string(text) : "");
}

constexpr std::string_view kTruncated = "Delta record truncated";

DeltaRecord read_record(std::string_view bytes) {
  ByteReader in(bytes, kTruncated);
  uint64_t rows = in.read<uint64_t>();
  const char* ids = in.bytes(rows, sizeof(RowId)).data();
  DeltaRecord record{RowIds(rows), {}};
  for (uint64_t row = 0; row < rows; ++row) record.ids[row] = load<RowId>(ids + row * sizeof(RowId));
  for (DeltaGroup group : kGroups) {
    for (uint32_t left = in.read<uint32_t>(); left > 0; --left) {
      std::string_view name = in.sized_bytes<uint16_t>();
      record.columns.push_back({name, group, skip_values(in, group, rows)});
    }
  }
  record.size = in.position();
  return record;
}

}  // namespace

bool are_plain_rows(const arrow::RecordBatch& rows, const TableSchema& schema) {
  for (int i = 0; i < rows.num_columns(); ++i)
    if (!group_of(schema.columns[i].type) || rows.column_data()[i]->GetNullCount() > 0) return false;
  return true;
}

bool is_plain_row(std::span<const Value> row, const TableSchema& schema) {
  return std::ranges::none_of(row, &Value::is_null) &&
         std::ranges::all_of(schema.columns, [](const Column& column) { return group_of(column.type).has_value(); });
}

std::string encode_delta_record(std::span<const RowId> ids, const arrow::RecordBatch& rows, const TableSchema& schema) {
  return encode_record(ids, schema, [&](ByteWriter& out, int column, DeltaGroup group) {
    write_values(out, *rows.column(column), group);
  });
}

std::string encode_delta_record(RowId id, std::span<const Value> row, const TableSchema& schema) {
  return encode_record({&id, 1}, schema,
                       [&](ByteWriter& out, int column, DeltaGroup group) { write_value(out, row[column], group); });
}

ColumnType DeltaColumn::type() const {
  switch (group) {
    case DeltaGroup::integers:
      return ColumnType::int64;
    case DeltaGroup::floats:
      return ColumnType::float64;
    case DeltaGroup::texts:
      return ColumnType::string;
    case DeltaGroup::booleans:
      return ColumnType::boolean;
  }
  unreachable();
}

void DeltaColumn::read(std::span<Value> out) const {
  ByteReader in(bytes, kTruncated);
  for (Value& value : out) value = read_value(in, group);
}

std::optional<DeltaRecord> parse_delta_record(std::string_view bytes) {
  if (bytes.empty()) return std::nullopt;
  try {
    DeltaRecord record = read_record(bytes);
    if (record.ids.empty() || std::ranges::count(record.ids, RowId{})) return std::nullopt;
    return record;
  } catch (const Error&) {
    return std::nullopt;
  }
}

}  // namespace quorvane
