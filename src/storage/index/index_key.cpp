#include "storage/index/index_key.h"

#include <arrow/array.h>

#include <bit>
#include <cmath>

#include "base/assert.h"
#include "base/numbers.h"
#include "data/cell.h"
#include "data/text.h"
#include "data/text_column.h"

namespace quorvane {
namespace {

enum Tag : uint8_t { kNull = 0x00, kFalse, kTrue, kZero = 0x14, kFloat = 0x21, kText = 0x30, kBytes };

constexpr uint64_t kSignBit = uint64_t{1} << 63;

void append_low_bytes(std::string& key, uint64_t word, int count) {
  while (count-- > 0) key += static_cast<char>(word >> (8 * count));
}

/// Shifts `count` bytes of the key into the low end of `word`.
uint64_t take_low_bytes(std::string_view& key, uint64_t word, int count) {
  for (char byte : key.substr(0, count)) word = word << 8 | static_cast<uint8_t>(byte);
  key.remove_prefix(count);
  return word;
}

void append_integer(std::string& key, int64_t number) {
  uint64_t magnitude = number < 0 ? -static_cast<uint64_t>(number) : number;
  int count = static_cast<int>(std::bit_width(magnitude) + 7) / 8;
  key += static_cast<char>(number < 0 ? kZero - count : kZero + count);
  append_low_bytes(key, number, count);
}

void append_float(std::string& key, double number) {
  uint64_t bits = std::bit_cast<uint64_t>(std::isnan(number) ? std::numeric_limits<double>::quiet_NaN() : number + 0.0);
  key += static_cast<char>(kFloat);
  append_low_bytes(key, bits & kSignBit ? ~bits : bits | kSignBit, 8);
}

void append_escaped(std::string& key, Tag tag, std::string_view bytes) {
  key += static_cast<char>(tag);
  for (size_t zero; (zero = bytes.find('\0')) != bytes.npos; bytes.remove_prefix(zero + 1))
    key.append(bytes.substr(0, zero + 1)) += '\xFF';
  key.append(bytes) += '\0';
}

std::string take_escaped(std::string_view& key) {
  std::string bytes;
  for (;; bytes += '\0') {
    size_t zero = key.find('\0');
    bytes += key.substr(0, zero);
    key.remove_prefix(zero + 1);
    if (!key.starts_with('\xFF')) return bytes;
    key.remove_prefix(1);
  }
}

std::optional<Value> exact_number(const Value& value, bool as_float) {
  if (value.is_float() && as_float) return value;
  if (!value.is_number() || (value.is_unsigned() && value.as_int64() < 0)) return std::nullopt;
  if (value.is_integer() && !as_float) return value;
  if (as_float) return exact_float(value.as_int64()) ? std::optional(Value::float64(value.to_double())) : std::nullopt;
  std::optional<int64_t> integer = exact_integer(value.as_double());
  return integer ? std::optional(Value::int64(*integer)) : std::nullopt;
}

std::optional<Value> exact_moment(const Value& value, bool as_date) {
  std::optional<int64_t> microseconds;
  if (value.kind() == ValueKind::timestamp) microseconds = value.as_int64();
  if (value.kind() == ValueKind::date) microseconds = date_to_timestamp(static_cast<int32_t>(value.as_int64()));
  if (value.is_string()) microseconds = parse_timestamp_literal(value.as_bytes());
  if (!microseconds || (as_date && *microseconds % kMicrosPerDay != 0)) return std::nullopt;
  return Value::int64(as_date ? *microseconds / kMicrosPerDay : *microseconds);
}

std::optional<Value> exactly_as(const Value& value, ColumnType type) {
  if (is_integer(type) || is_float(type)) return exact_number(value, is_float(type));
  if (type == ColumnType::date || type == ColumnType::timestamp) return exact_moment(value, type == ColumnType::date);
  bool is_bytes = value.kind() == ValueKind::binary || value.kind() == ValueKind::blob;
  if ((is_text(type) && value.is_string()) || (type == ColumnType::boolean && value.kind() == ValueKind::boolean) ||
      ((type == ColumnType::binary || type == ColumnType::blob) && is_bytes))
    return value;
  return std::nullopt;
}

}  // namespace

void append_key_part(std::string& key, const Value& value) {
  switch (value.kind()) {
    case ValueKind::null:
      return key.push_back(kNull);
    case ValueKind::boolean:
      return key.push_back(value.as_bool() ? kTrue : kFalse);
    case ValueKind::float32:
    case ValueKind::float64:
      return append_float(key, value.as_double());
    case ValueKind::string:
      return append_escaped(key, kText, value.as_bytes());
    case ValueKind::binary:
    case ValueKind::blob:
    case ValueKind::fixed_list:
      return append_escaped(key, kBytes, value.as_bytes());
    case ValueKind::int8:
    case ValueKind::int16:
    case ValueKind::int32:
    case ValueKind::int64:
    case ValueKind::uint8:
    case ValueKind::uint16:
    case ValueKind::uint32:
    case ValueKind::uint64:
    case ValueKind::json:
    case ValueKind::timestamp:
    case ValueKind::date:
    case ValueKind::array:
      return append_integer(key, value.as_int64());
  }
  unreachable();
}

Value take_key_part(std::string_view& key) {
  switch (int tag = static_cast<int>(take_low_bytes(key, 0, 1))) {
    case kNull:
      return {};
    case kFalse:
    case kTrue:
      return Value::boolean(tag == kTrue);
    case kFloat: {
      uint64_t bits = take_low_bytes(key, 0, 8);
      return Value::float64(std::bit_cast<double>(bits & kSignBit ? bits & ~kSignBit : ~bits));
    }
    case kText:
      return Value::string(take_escaped(key));
    case kBytes:
      return Value::binary(take_escaped(key));
    default:
      return Value::int64(
          static_cast<int64_t>(take_low_bytes(key, tag < kZero ? ~uint64_t{0} : 0, std::abs(tag - kZero))));
  }
}

ValueKind key_kind_of(const Column& column) {
  switch (traits(column.type).physical) {
    case PhysicalType::boolean:
      return ValueKind::boolean;
    case PhysicalType::int64:
      return ValueKind::int64;
    case PhysicalType::float64:
      return ValueKind::float64;
    case PhysicalType::bytes:
    case PhysicalType::vector:
      return is_text(column.type) ? ValueKind::string : ValueKind::binary;
  }
  unreachable();
}

std::optional<std::string> key_part_for(const Value& value, const Column& column) {
  std::optional<Value> cell = exactly_as(value, column.type);
  if (!cell) return std::nullopt;
  std::string part;
  append_key_part(part, *cell);
  return part;
}

void for_each_key(std::span<const ArrayPtr> parts, FunctionRef<void(int64_t, std::string_view)> visit) {
  // Texts are read in place; a Value would copy each.
  std::vector<std::optional<TextColumn>> texts(parts.size());
  for (size_t i = 0; i < parts.size(); ++i)
    if (is_text(*parts[i]->type())) texts[i].emplace(*parts[i]);
  std::string key;
  for (int64_t row = 0; row < parts.front()->length(); ++row) {
    key.clear();
    for (size_t i = 0; i < parts.size(); ++i) {
      if (texts[i] && !texts[i]->is_null(row))
        append_escaped(key, kText, (*texts[i])[row]);
      else
        append_key_part(key, value_from_array(*parts[i], row));
    }
    visit(row, key);
  }
}

}  // namespace quorvane
