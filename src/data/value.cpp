#include "data/value.h"

#include <array>
#include <bit>
#include <cmath>
#include <nlohmann/json.hpp>
#include <ranges>

#include "base/assert.h"
#include "base/numbers.h"
#include "base/strings.h"

namespace quorvane {

std::string_view value_kind_name(ValueKind kind) {
  static constexpr std::array<std::string_view, kValueKindCount> kNames = {
      "Null",    "Bool",    "Int8",   "Int16",  "Int32", "Int64",     "UInt8", "UInt16",    "UInt32", "UInt64",
      "Float32", "Float64", "String", "Binary", "Blob",  "FixedList", "Json",  "Timestamp", "Date",   "Array"};
  return kNames[static_cast<size_t>(kind)];
}

Value Value::fixed_list(std::span<const float> elements) {
  return fixed_list(std::string(reinterpret_cast<const char*>(elements.data()), elements.size_bytes()));
}

Value Value::json(Json document) { return {ValueKind::json, std::make_shared<const Json>(std::move(document))}; }

Value Value::array(std::vector<Value> elements) {
  return {ValueKind::array, std::make_shared<const std::vector<Value>>(std::move(elements))};
}

bool Value::operator==(const Value& other) const {
  if (kind_ != other.kind_) return false;
  if (is_float()) return std::bit_cast<uint64_t>(as_double()) == std::bit_cast<uint64_t>(other.as_double());
  if (kind_ == ValueKind::json) return as_json() == other.as_json();
  if (kind_ == ValueKind::array) return as_array() == other.as_array();
  return payload_ == other.payload_;
}

std::string value_to_text(const Value& value) {
  switch (value.kind()) {
    case ValueKind::null:
      return "null";
    case ValueKind::boolean:
      return value.as_bool() ? "true" : "false";
    case ValueKind::uint64:
      return number_to_text(value.as_uint64());
    case ValueKind::float32:
      return number_to_text(static_cast<float>(value.as_double()));
    case ValueKind::float64:
      return number_to_text(value.as_double());
    case ValueKind::string:
      return value.as_bytes();
    case ValueKind::binary:
      return is_utf8(value.as_bytes()) ? value.as_bytes() : concat("<binary_data_", value.as_bytes().size(), "bytes>");
    case ValueKind::blob:
      return concat("<blob_", value.as_bytes().size(), "bytes>");
    case ValueKind::fixed_list:
      return concat("<vector_", value.as_bytes().size() / sizeof(float), "dims>");
    case ValueKind::json:
      return value.as_json().dump();
    case ValueKind::array:
      return concat('[', join(value.as_array() | std::views::transform(value_to_text), ", "), ']');
    case ValueKind::int8:
    case ValueKind::int16:
    case ValueKind::int32:
    case ValueKind::int64:
    case ValueKind::uint8:
    case ValueKind::uint16:
    case ValueKind::uint32:
    case ValueKind::timestamp:
    case ValueKind::date:
      return number_to_text(value.as_int64());
  }
  unreachable();
}

Json value_to_json(const Value& value) {
  switch (value.kind()) {
    case ValueKind::null:
      return nullptr;
    case ValueKind::boolean:
      return value.as_bool();
    case ValueKind::float32:
    case ValueKind::float64:
      return std::isfinite(value.as_double()) ? Json(value.as_double()) : Json();
    case ValueKind::string:
      return value.as_bytes();
    case ValueKind::binary:
    case ValueKind::blob:
    case ValueKind::fixed_list:
      return std::vector<uint8_t>(value.as_bytes().begin(), value.as_bytes().end());
    case ValueKind::json:
      return value.as_json();
    case ValueKind::array: {
      Json elements = Json::array();
      for (const Value& element : value.as_array()) elements.push_back(value_to_json(element));
      return elements;
    }
    case ValueKind::int8:
    case ValueKind::int16:
    case ValueKind::int32:
    case ValueKind::int64:
    case ValueKind::uint8:
    case ValueKind::uint16:
    case ValueKind::uint32:
    case ValueKind::uint64:
    case ValueKind::timestamp:
    case ValueKind::date:
      return value.is_unsigned() || value.as_int64() >= 0 ? Json(value.as_uint64()) : Json(value.as_int64());
  }
  unreachable();
}

}  // namespace quorvane
