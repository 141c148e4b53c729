// A single dynamically typed value: a literal, a default, an updated cell, a value from or for Python.
// Whole columns are Arrow arrays, never lists of Values.
#pragma once

#include <cstdint>
#include <memory>
#include <nlohmann/json_fwd.hpp>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace quorvane {

/// A parsed JSON document; its objects keep their members sorted by key.
using Json = nlohmann::json;

/// The numbers of the kinds are written to files.
enum class ValueKind : uint8_t {
  null,
  boolean,
  int8,
  int16,
  int32,
  int64,
  uint8,
  uint16,
  uint32,
  uint64,
  float32,
  float64,
  string,
  binary,
  blob,
  fixed_list,  // A vector, as the bytes of its float32 elements.
  json,
  timestamp,  // Microseconds since 1970-01-01 00:00:00 UTC.
  date,       // Days since 1970-01-01.
  array,
};

inline constexpr size_t kValueKindCount = 20;

/// Returns the name under which the kind is serialised and shown in diagnostics: "Int64", "FixedList".
std::string_view value_kind_name(ValueKind);

/// A Value is immutable. Documents and arrays are shared between copies; texts and bytes are copied.
class Value {
 public:
  /// Makes NULL.
  Value() = default;

  static Value boolean(bool value) { return integer(ValueKind::boolean, value); }
  static Value int64(int64_t value) { return integer(ValueKind::int64, value); }
  static Value uint64(uint64_t value) { return integer(ValueKind::uint64, static_cast<int64_t>(value)); }
  static Value timestamp(int64_t microseconds) { return integer(ValueKind::timestamp, microseconds); }
  static Value date(int32_t days) { return integer(ValueKind::date, days); }
  /// Makes a value of any kind that `as_int64` reads. The number must fit the kind.
  static Value integer(ValueKind kind, int64_t value) { return {kind, value}; }

  static Value float32(float value) { return {ValueKind::float32, double{value}}; }
  static Value float64(double value) { return {ValueKind::float64, value}; }

  static Value string(std::string text) { return {ValueKind::string, std::move(text)}; }
  static Value binary(std::string bytes) { return {ValueKind::binary, std::move(bytes)}; }
  static Value blob(std::string bytes) { return {ValueKind::blob, std::move(bytes)}; }
  static Value fixed_list(std::string bytes) { return {ValueKind::fixed_list, std::move(bytes)}; }
  static Value fixed_list(std::span<const float> elements);

  static Value json(Json);
  static Value array(std::vector<Value>);

  ValueKind kind() const { return kind_; }
  bool is_null() const { return kind_ == ValueKind::null; }
  bool is_integer() const { return kind_ >= ValueKind::int8 && kind_ <= ValueKind::uint64; }
  bool is_unsigned() const { return kind_ >= ValueKind::uint8 && kind_ <= ValueKind::uint64; }
  bool is_float() const { return kind_ == ValueKind::float32 || kind_ == ValueKind::float64; }
  bool is_number() const { return is_integer() || is_float(); }
  bool is_string() const { return kind_ == ValueKind::string; }

  // These read the payload and convert nothing; asking a value of another kind is a programming error.

  bool as_bool() const { return as_int64() != 0; }
  /// Reads an integer, a timestamp, a date or a boolean. A uint64 from 2^63 on comes out negative.
  int64_t as_int64() const { return std::get<int64_t>(payload_); }
  uint64_t as_uint64() const { return static_cast<uint64_t>(as_int64()); }
  /// Reads a float of either width.
  double as_double() const { return std::get<double>(payload_); }
  /// Reads a string, a binary, a blob or a fixed list.
  const std::string& as_bytes() const { return std::get<std::string>(payload_); }
  const Json& as_json() const { return *std::get<JsonPtr>(payload_); }
  const std::vector<Value>& as_array() const { return *std::get<ElementsPtr>(payload_); }

  /// Returns a number of any kind as the nearest double.
  double to_double() const {
    if (is_float()) return as_double();
    return is_unsigned() ? static_cast<double>(as_uint64()) : static_cast<double>(as_int64());
  }

  /// Compares kind and payload, floats by their bits. This is identity, not the `=` of SQL.
  bool operator==(const Value&) const;

 private:
  using JsonPtr = std::shared_ptr<const Json>;
  using ElementsPtr = std::shared_ptr<const std::vector<Value>>;

  template <class Payload>
  Value(ValueKind kind, Payload payload) : payload_(std::in_place_type<Payload>, std::move(payload)), kind_(kind) {}

  std::variant<int64_t, double, std::string, JsonPtr, ElementsPtr> payload_;
  ValueKind kind_ = ValueKind::null;
};

/// Renders the payload as it is stored: dates and timestamps as their counts, blobs and vectors as their sizes.
std::string value_to_text(const Value&);

/// Renders bytes of any kind as an array of numbers, and floats that are not finite as null.
Json value_to_json(const Value&);

}  // namespace quorvane
