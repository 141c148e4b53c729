// One column of CREATE TABLE, with its constraints.
#include "query/parser/grammar.h"

namespace quorvane::sql {
namespace {

void expect_or(Parser& parser, TokenKind kind, std::string_view message) {
  if (!parser.accept(kind)) parser.fail_at(message);
}

Check parse_check(Parser& parser) {
  expect_or(parser, TokenKind::LParen, "Expected '(' after CHECK");
  const size_t start = parser.cursor();
  const auto length = parser.distance_to_closing_parenthesis();
  if (!length) {
    parser.advance(parser.remaining().size());
    parser.fail_at("Unclosed CHECK expression");
  }
  // The text is all that is stored, so it must be a condition without the help of parameters.
  for (; parser.cursor() < start + *length; parser.advance()) {
    if (parser.at_parameter()) parser.fail_at("A CHECK cannot contain parameters");
  }
  parser.rewind(start);
  parse_expr(parser);
  Check check{std::string(trim(parser.text_since(start)))};
  parser.expect(TokenKind::RParen);
  return check;
}

ForeignKey parse_references(Parser& parser) {
  ForeignKey key{parser.expect_identifier(), {}};
  expect_or(parser, TokenKind::LParen, "Expected '(' after REFERENCES table");
  key.ref_column = parser.expect_identifier();
  expect_or(parser, TokenKind::RParen, "Expected ')' after REFERENCES column");
  return key;
}

std::optional<DefaultFunctionKind> default_function_kind(std::string_view name) {
  using enum DefaultFunctionKind;
  constexpr std::pair<std::string_view, DefaultFunctionKind> kFunctions[] = {{"CURRENT_DATE", CurrentDate},
                                                                             {"CURRENT_TIMESTAMP", CurrentTimestamp},
                                                                             {"NOW", CurrentTimestamp},
                                                                             {"UNIX_TIMESTAMP", UnixTimestamp}};
  for (const auto& [known, kind] : kFunctions) {
    if (equals_ignoring_case(name, known)) return kind;
  }
  return std::nullopt;
}

std::optional<DefaultFunctionKind> default_function_kind(const SqlExpr& expr) {
  if (const auto* column = expr.as<Column>()) return default_function_kind(column->name.text());
  const auto* call = expr.as<Function>();
  return call && call->args.empty() ? default_function_kind(call->name) : std::nullopt;
}

/// Stops before the NOT of DEFAULT 0 NOT NULL, which an expression would take for the start of NOT LIKE.
ExprPtr parse_default_expr(Parser& parser) {
  const size_t start = parser.cursor();
  if (!parser.at(TokenKind::Not)) {
    ExprPtr expr = parse_arithmetic(parser);
    if (parser.at(TokenKind::Not) && parser.at(TokenKind::Null, 1)) return expr;
    parser.rewind(start);
  }
  return parse_expr(parser);
}

ColumnConstraintKind parse_default(Parser& parser) {
  const auto function = parser.at(TokenKind::Identifier) ? default_function_kind(parser.name()) : std::nullopt;
  const bool is_call = parser.at(TokenKind::LParen, 1);
  if (function && (!is_call || parser.at(TokenKind::RParen, 2))) {
    parser.advance(is_call ? 3 : 1);
    return {DefaultFunction{*function}};
  }
  const ExprPtr expr = parse_default_expr(parser);
  if (const auto wrapped = default_function_kind(without_parens(*expr))) return {DefaultFunction{*wrapped}};
  return {Default{fold_default_expr(*expr)}};
}

std::optional<ColumnConstraintKind> accept_constraint(Parser& parser) {
  using Constraint = ColumnConstraintKind;
  if (parser.accept(TokenKind::Not)) {
    expect_or(parser, TokenKind::Null, "Expected NULL after NOT");
    return Constraint{NotNull{}};
  }
  if (parser.accept_word("PRIMARY")) {
    if (!parser.accept_word("KEY")) parser.fail_at("Expected KEY after PRIMARY");
    return Constraint{PrimaryKey{}};
  }
  if (parser.accept(TokenKind::Unique)) return Constraint{Unique{}};
  if (parser.accept_word("CHECK")) return Constraint{parse_check(parser)};
  if (parser.accept_word("REFERENCES")) return Constraint{parse_references(parser)};
  if (parser.accept_word("DEFAULT")) return parse_default(parser);
  if (parser.accept_word("AUTOINCREMENT") || parser.accept_word("AUTO_INCREMENT")) return Constraint{Autoincrement{}};
  return std::nullopt;
}

}  // namespace

ColumnDef parse_column_def(Parser& parser) {
  ColumnDef column{parser.expect_identifier(), parse_data_type(parser), {}};
  while (auto constraint = accept_constraint(parser)) column.constraints.push_back(std::move(*constraint));
  return column;
}

}  // namespace quorvane::sql
