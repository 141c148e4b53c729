// The names of types. CAST and column definitions agree on most of them.
#include <array>

#include "query/parser/grammar.h"

namespace quorvane::sql {
namespace {

struct TypeNames {
  DataType type;
  std::array<std::string_view, 4> names;
};

constexpr TypeNames kNamesEverywhere[] = {
    {DataType::boolean, {"BOOL", "BOOLEAN"}},
    {DataType::int8, {"INT1", "TINYINT"}},
    {DataType::int16, {"INT2", "SMALLINT"}},
    {DataType::int32, {"INT", "INT4", "INTEGER"}},
    {DataType::int64, {"INT64", "BIGINT"}},
    {DataType::uint8, {"UTINYINT"}},
    {DataType::uint16, {"USMALLINT"}},
    {DataType::uint32, {"UINTEGER"}},
    {DataType::uint64, {"UBIGINT"}},
    {DataType::float32, {"FLOAT", "FLOAT32"}},
    {DataType::float64, {"DOUBLE", "FLOAT64"}},
    {DataType::string, {"TEXT", "STRING", "VARCHAR"}},
    {DataType::binary, {"BINARY", "BYTES", "BYTEA", "VARBINARY"}},
    {DataType::blob, {"BLOB", "LONGBLOB", "LARGEBINARY", "LARGE_BINARY"}},
    {DataType::json, {"JSON"}},
    {DataType::date, {"DATE"}},
    {DataType::timestamp, {"TIMESTAMP", "DATETIME"}},
    {DataType::decimal, {"DECIMAL", "NUMERIC"}},
    {DataType::float16_vector, {"F16_VECTOR", "FLOAT16VECTOR", "FLOAT16_VECTOR"}},
    {DataType::float32_vector, {"F32_VECTOR", "FLOAT32_VECTOR"}},
    {DataType::bfloat16_vector, {"BF16_VECTOR", "BFLOAT16_VECTOR"}},
    {DataType::int8_vector, {"I8_VECTOR", "INT8_VECTOR"}},
    {DataType::uint8_vector, {"U8_VECTOR", "UINT8_VECTOR"}},
    {DataType::bit1_vector, {"BIT1_VECTOR", "BINARY1_VECTOR"}},
    {DataType::turbo_quant2_vector, {"TQ2_VECTOR", "TURBOQUANT2_VECTOR"}},
    {DataType::turbo_quant3_vector, {"TQ3_VECTOR", "TURBOQUANT3_VECTOR"}},
    {DataType::turbo_quant4_vector, {"TQ4_VECTOR", "TURBOQUANT4_VECTOR"}},
};

constexpr TypeNames kNamesInCast[] = {
    {DataType::int32, {"INT32"}},
    {DataType::int64, {"INT8", "LONG"}},
    {DataType::float32, {"REAL", "FLOAT4"}},
    {DataType::float64, {"FLOAT8"}},
};

constexpr TypeNames kNamesOfColumns[] = {
    {DataType::float64, {"REAL"}},
    {DataType::binary, {"VECTOR", "FLOATVECTOR", "FLOAT_VECTOR"}},
    {DataType::array, {"ARRAY"}},
};

std::optional<DataType> find_type(std::string_view name, std::span<const TypeNames> names_here) {
  if (name.empty()) return std::nullopt;
  const std::string upper = ascii_upper(name);
  for (const auto table : {std::span<const TypeNames>(kNamesEverywhere), names_here}) {
    for (const auto& [type, names] : table) {
      if (std::ranges::find(names, upper) != names.end()) return type;
    }
  }
  return std::nullopt;
}

void skip_precision_and_scale(Parser& parser) {
  if (!parser.accept(TokenKind::LParen)) return;
  parser.accept(TokenKind::IntLit);
  if (parser.accept(TokenKind::Comma)) parser.accept(TokenKind::IntLit);
  parser.expect(TokenKind::RParen);
}

}  // namespace

DataType cast_type_from_name(std::string_view name) { return find_type(name, kNamesInCast).value_or(DataType::string); }

DataType parse_data_type(Parser& parser) {
  if (!parser.at(TokenKind::Identifier)) parser.fail_at("Expected data type");
  const std::string name = parser.take_name();
  const auto type = find_type(name, kNamesOfColumns);
  if (!type) parser.fail_at("Unknown data type: " + name);
  if (type != DataType::decimal) return *type;
  skip_precision_and_scale(parser);
  return DataType::string;  // Text keeps every digit.
}

}  // namespace quorvane::sql
