#include "server/postgres/parameters.h"

#include <algorithm>
#include <charconv>
#include <ranges>

#include "base/numbers.h"
#include "query/ast/print.h"
#include "server/postgres/big_endian.h"
#include "server/postgres/types.h"

namespace quorvane::postgres {
namespace {

/// Returns nothing for bytes that are no value of the type.
using Decoder = std::optional<Value> (*)(std::string_view);

// The text format. These get valid UTF-8.

std::optional<Value> integer_text(std::string_view text) {
  const std::optional<int64_t> number = parse_number<int64_t>(trim(text));
  return number ? std::optional(Value::int64(*number)) : std::nullopt;
}

std::optional<Value> float_text(std::string_view text) {
  const std::optional<double> number = parse_number<double>(trim(text));
  return number ? std::optional(Value::float64(*number)) : std::nullopt;
}

std::optional<Value> numeric_text(std::string_view text) {
  std::optional<Value> integer = integer_text(text);
  return integer ? integer : float_text(text);
}

std::optional<Value> bool_text(std::string_view text) {
  auto is_one_of = [word = ascii_lower(trim(text))](std::initializer_list<std::string_view> words) {
    return std::ranges::count(words, word) > 0;
  };
  if (is_one_of({"t", "true", "y", "yes", "on", "1"})) return Value::boolean(true);
  if (is_one_of({"f", "false", "n", "no", "off", "0"})) return Value::boolean(false);
  return std::nullopt;
}

/// Consumes one byte that is written as so many digits.
std::optional<char> take_byte(std::string_view& text, size_t digits, int base) {
  uint8_t byte;
  if (text.size() < digits) return std::nullopt;
  const auto [end, error] = std::from_chars(text.data(), text.data() + digits, byte, base);
  if (error != std::errc() || end != text.data() + digits) return std::nullopt;
  text.remove_prefix(digits);
  return byte;
}

/// Consumes one byte of the escape form, in which a backslash is followed by another or by three octal digits.
std::optional<char> take_escaped_byte(std::string_view& text) {
  const char first = text.front();
  text.remove_prefix(1);
  if (first != '\\') return first;
  if (!text.starts_with('\\')) return take_byte(text, 3, 8);
  text.remove_prefix(1);
  return first;
}

std::optional<Value> bytea_text(std::string_view text) {
  const bool is_hex = text.starts_with("\\x");
  if (is_hex) text.remove_prefix(2);
  std::string bytes;
  while (!text.empty()) {
    const std::optional<char> byte = is_hex ? take_byte(text, 2, 16) : take_escaped_byte(text);
    if (!byte) return std::nullopt;
    bytes += *byte;
  }
  return Value::binary(std::move(bytes));
}

/// Reads a value whose type says nothing of it: as a number or a boolean if it is written as one, else as a string.
std::optional<Value> untyped_text(std::string_view text) {
  if (const std::optional<int64_t> number = parse_number<int64_t>(text)) return Value::int64(*number);
  if (const std::optional<double> number = parse_number<double>(text)) return Value::float64(*number);
  if (const bool is_true = equals_ignoring_case(text, "true"); is_true || equals_ignoring_case(text, "false"))
    return Value::boolean(is_true);
  return Value::string(std::string(text));
}

// The binary format.

template <class T>
std::optional<T> binary_number(std::string_view bytes) {
  return bytes.size() == sizeof(T) ? std::optional(load_big_endian<T>(bytes.data())) : std::nullopt;
}

template <class T>
std::optional<Value> integer_binary(std::string_view bytes) {
  const std::optional<T> number = binary_number<T>(bytes);
  return number ? std::optional(Value::int64(*number)) : std::nullopt;
}

/// Goes through the shortest digits, so that 0.1 stays 0.1 when it is widened.
std::optional<Value> float4_binary(std::string_view bytes) {
  const std::optional<float> number = binary_number<float>(bytes);
  return number ? float_text(number_to_text(*number)) : std::nullopt;
}

std::optional<Value> float8_binary(std::string_view bytes) {
  const std::optional<double> number = binary_number<double>(bytes);
  return number ? std::optional(Value::float64(*number)) : std::nullopt;
}

std::optional<Value> bool_binary(std::string_view bytes) {
  const std::optional<char> byte = binary_number<char>(bytes);
  return byte ? std::optional(Value::boolean(*byte != 0)) : std::nullopt;
}

/// Refuses infinity and -infinity, which are the highest and the lowest number.
template <class T, T epoch, ValueKind kind>
std::optional<Value> time_binary(std::string_view bytes) {
  using Limits = std::numeric_limits<T>;
  const std::optional<T> count = binary_number<T>(bytes);
  if (!count || *count == Limits::min() || *count > Limits::max() - epoch) return std::nullopt;
  return Value::integer(kind, *count + epoch);
}

std::optional<Value> bytea_binary(std::string_view bytes) { return Value::binary(std::string(bytes)); }

std::optional<Value> string_binary(std::string_view bytes) {
  return is_utf8(bytes) ? std::optional(Value::string(std::string(bytes))) : std::nullopt;
}

std::optional<Value> undecodable(std::string_view) { return std::nullopt; }

struct ParameterType {
  PgType type;
  Decoder text = untyped_text;
  Decoder binary = undecodable;
};

constexpr ParameterType kParameterTypes[] = {
    {kUnknown, untyped_text, string_binary},
    {kInt2, integer_text, integer_binary<int16_t>},
    {kInt4, integer_text, integer_binary<int32_t>},
    {kInt8, integer_text, integer_binary<int64_t>},
    {kFloat4, float_text, float4_binary},
    {kFloat8, float_text, float8_binary},
    {kBool, bool_text, bool_binary},
    {kBytea, bytea_text, bytea_binary},
    {kText, untyped_text, string_binary},
    {kVarchar, untyped_text, string_binary},
    {kBpchar, untyped_text, string_binary},
    {kName, untyped_text, string_binary},
    {kJson, untyped_text, string_binary},
    {kDate, untyped_text, time_binary<int32_t, kEpochDays, ValueKind::date>},
    {kTimestamp, untyped_text, time_binary<int64_t, kEpochMicros, ValueKind::timestamp>},
    {kTimestamptz, untyped_text, time_binary<int64_t, kEpochMicros, ValueKind::timestamp>},
    {kOid, integer_text},
    {kNumeric, numeric_text},
    {kTime},
    {kInterval},
    {kUuid},
    {kJsonb},
};

/// Returns the position of the first character that is not valid UTF-8.
size_t first_invalid_character(std::string_view text) {
  size_t at = 0;
  while (at < text.size() && is_utf8(text.substr(at, next_character(text, at) - at))) at = next_character(text, at);
  return at;
}

sql::Parameter decode(size_t number, std::string_view bytes, Oid oid, Format format) {
  auto listed = std::ranges::find(kParameterTypes, oid, [](const ParameterType& entry) { return entry.type.oid; });
  const ParameterType entry = listed == std::end(kParameterTypes) ? ParameterType{} : *listed;
  auto type_name = [&] { return entry.type.name.empty() ? concat(oid) : std::string(entry.type.name); };

  if (format == Format::binary) {
    if (std::optional<Value> value = entry.binary(bytes)) return {*std::move(value)};
    throw ParameterError{"Cannot decode binary parameter of type ", type_name()};
  }
  if (!is_utf8(bytes))
    throw ParameterError{"Invalid UTF-8 in parameter $", number, ": invalid sequence at byte ",
                         first_invalid_character(bytes)};
  std::optional<Value> value = entry.text(bytes);
  if (!value)
    throw ParameterError{"Cannot read parameter $", number, " as type ", type_name(), ": ", sql::debug_quote(bytes)};
  const bool is_spelled = value->is_number() || value->kind() == ValueKind::boolean;
  return {*std::move(value), is_spelled ? std::optional<std::string>(bytes) : std::nullopt};
}

}  // namespace

size_t max_bind_parameter_index(std::span<const ScannedStatement> statements) {
  size_t highest = 0;
  for (const ScannedStatement& statement : statements)
    for (const Lexeme& lexeme : statement.lexemes)
      highest = std::max<size_t>(highest, lexeme.parameter_number().value_or(0));
  return highest;
}

std::vector<sql::Parameter> decode_parameters(std::span<const ScannedStatement> statements,
                                              std::span<const Oid> declared_types, const Bind& bind) {
  std::vector<sql::Parameter> parameters(bind.parameters.size());
  for (const ScannedStatement& statement : statements | std::views::reverse) {
    for (const Lexeme& lexeme : statement.lexemes | std::views::reverse) {
      const size_t number = lexeme.parameter_number().value_or(0), i = number - 1;
      if (number == 0 || number > parameters.size() || !bind.parameters[i] || !parameters[i].value.is_null()) continue;
      const Oid type = i < declared_types.size() ? declared_types[i] : kUnknown.oid;
      parameters[i] = decode(number, *bind.parameters[i], type, bind.parameter_formats[i]);
    }
  }
  return parameters;
}

std::vector<sql::Parameter> stand_in_parameters(const ScannedStatement& statement) {
  std::vector<sql::Parameter> parameters(max_bind_parameter_index({&statement, 1}));
  bool in_array = false, in_topk = false;
  for (size_t at = 0; at < statement.size(); ++at) {
    const Lexeme &lexeme = statement[at], &before = statement[at - 1];
    if (lexeme.is("[") || lexeme.is("]")) in_array = lexeme.is("[");
    if (lexeme.is("(") || lexeme.is(")")) in_topk = lexeme.is("(") && before.is("TOPK_DISTANCE");
    const std::optional<uint16_t> number = lexeme.parameter_number();
    if (!number) continue;
    const Lexeme& function = statement[at - 2];
    const bool is_text_query =
        before.is("(") && (function.is("MATCH") || function.is("FUZZY_MATCH") || function.is("FTS_SCORE"));
    Value& value = parameters[*number - 1].value;
    if (in_array || before.is("LIMIT") || before.is("OFFSET"))
      value = Value::int64(0);
    else if (is_text_query || before.is("LIKE") || before.is("REGEXP") || before.is("RLIKE"))
      value = Value::string("");
    else if (in_topk)  // The metric is the last argument, and k stands before it.
      value = statement[at + 1].is(")") ? Value::string("l2") : Value::int64(1);
  }
  return parameters;
}

}  // namespace quorvane::postgres
