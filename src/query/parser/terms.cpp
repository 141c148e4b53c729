// Names and literals, as all statements read them.
#include <limits>

#include "query/parser/grammar.h"

namespace quorvane::sql {
namespace {

bool at_number(const Parser& parser) { return parser.at(TokenKind::IntLit) || parser.at(TokenKind::FloatLit); }

Value parse_negative_number(Parser& parser) {
  if (!at_number(parser)) parser.fail_got("Expected number after '-'");
  const Value number = parser.take_value();
  if (number.is_float()) return Value::float64(-number.as_double());
  // Only a parameter can be the smallest integer.
  if (number.as_int64() == std::numeric_limits<int64_t>::min()) parser.fail("Integer out of range after '-'");
  return Value::int64(-number.as_int64());
}

Value parse_packed_vector(Parser& parser) {
  std::string bytes;
  while (!parser.at(TokenKind::RBracket) && !parser.at(TokenKind::Eof)) {
    const float sign = parser.accept(TokenKind::Minus) ? -1 : 1;
    if (!at_number(parser)) parser.fail_got("Expected number in array literal");
    const float element = sign * static_cast<float>(parser.take_value().to_double());
    bytes.append(reinterpret_cast<const char*>(&element), sizeof element);
    parser.accept(TokenKind::Comma);
  }
  parser.expect(TokenKind::RBracket);
  return Value::binary(std::move(bytes));
}

}  // namespace

std::string parse_table_name(Parser& parser) {
  std::string name = parser.expect_identifier();
  if (parser.accept(TokenKind::Dot)) name += '.' + parser.expect_identifier();
  return name;
}

std::vector<std::string> parse_identifier_list(Parser& parser) {
  return parser.in_parentheses([](Parser& inside) { return inside.comma_list(&Parser::expect_identifier); });
}

std::optional<std::vector<std::string>> accept_identifier_list(Parser& parser) {
  if (!parser.at(TokenKind::LParen)) return std::nullopt;
  return parse_identifier_list(parser);
}

Name parse_column_path(Parser& parser) {
  if (!parser.at(TokenKind::Identifier)) parser.fail("Expected column name");
  Name name{{}, parser.take_name()};
  while (parser.accept(TokenKind::Dot)) {
    if (!parser.at(TokenKind::Identifier)) parser.fail("Expected identifier after '.'");
    if (!name.table.empty()) name.table += '.';
    name.table += std::exchange(name.column, parser.take_name());
  }
  return name;
}

std::vector<Name> parse_column_list(Parser& parser) { return parser.comma_list(parse_column_path); }

Value parse_literal_value(Parser& parser) {
  if (parser.at_literal()) return parser.take_value();
  if (parser.accept(TokenKind::Minus)) return parse_negative_number(parser);
  if (parser.accept(TokenKind::LBracket)) return parse_packed_vector(parser);
  parser.fail_got("Expected literal value");
}

std::optional<std::string> accept_setting(Parser& parser, std::initializer_list<TokenKind> literals) {
  if (parser.at(TokenKind::Identifier)) return parser.take_name();
  if (std::ranges::count(literals, parser.peek()) == 0) return std::nullopt;
  return value_to_text(parser.take_value());
}

}  // namespace quorvane::sql
