// The items between SELECT and FROM. An item's first token decides how much of the grammar of
// expressions it may use: a > 1 is no item, (a > 1) is one.
#include "query/ast/walk.h"
#include "query/parser/errors.h"
#include "query/parser/grammar.h"

namespace quorvane::sql {
namespace {

bool is_alias_keyword(TokenKind kind) {
  using enum TokenKind;
  constexpr TokenKind kKeywords[] = {Not, Order, By,    Asc,   Desc, Nulls, First, Last, In,
                                     Is,  Null,  Group, Count, Sum,  Avg,   Min,   Max};
  return std::ranges::find(kKeywords, kind) != std::end(kKeywords);
}

Alias accept_alias(Parser& parser) {
  parser.accept(TokenKind::As);
  return accept_alias_name(parser);
}

/// Reads the alias, and makes an item that is named after a window call if it has one.
SelectColumn finish_item(Parser& parser, ExprPtr expr) {
  if (window_calls(*expr).empty()) return {Expression{std::move(expr), accept_alias(parser)}};
  return {WindowFunction{std::move(expr), accept_alias(parser)}};
}

std::pair<ExprPtr, std::string> parse_replacement(Parser& parser) {
  ExprPtr value = parse_expr(parser);
  parser.expect(TokenKind::As);
  return {std::move(value), parser.expect_identifier()};
}

SelectColumn parse_star_item(Parser& parser) {
  parser.advance();
  if (parser.accept(TokenKind::Exclude)) return {AllExclude{parser.in_parentheses(parse_column_list)}};
  if (!parser.accept(TokenKind::Replace)) return {All{}};
  return {AllReplace{parser.in_parentheses([](Parser& inside) { return inside.comma_list(parse_replacement); })}};
}

SelectColumn parse_columns_item(Parser& parser) {
  parser.advance();
  parser.expect(TokenKind::LParen);
  auto pattern = parser.accept_string();
  if (!pattern) parser.fail_at("COLUMNS requires a string literal pattern");
  parser.expect(TokenKind::RParen);
  return {Columns{std::move(*pattern)}};
}

SelectColumn finish_column_item(Parser& parser, Name name) {
  const bool has_as = parser.accept(TokenKind::As);
  if (auto alias = accept_alias_name(parser)) return {ColumnAlias{std::move(name), std::move(*alias)}};
  if (has_as) parser.fail("Expected alias after AS");
  return {Column{std::move(name)}};
}

bool at_arithmetic(const Parser& parser) {
  using enum TokenKind;
  return parser.at(Plus) || parser.at(Minus) || parser.at(Star) || parser.at(Slash) || parser.at(Percent);
}

SelectColumn parse_table_star(Parser& parser) {
  All all{parser.take_name()};
  parser.advance(2);
  return {std::move(all)};
}

SelectColumn parse_named_item(Parser& parser) {
  if (parser.at(TokenKind::Dot, 1) && parser.at(TokenKind::Star, 2)) return parse_table_star(parser);
  Name name = parse_column_path(parser);
  if (parser.at(TokenKind::LParen)) {
    ExprPtr call = parse_over_clause(parser, parse_function_call(parser, name.text()));
    return finish_item(parser, continue_arithmetic(parser, std::move(call)));
  }
  if (!at_arithmetic(parser)) return finish_column_item(parser, std::move(name));
  return {Expression{continue_arithmetic(parser, make_expr(Column{std::move(name)})), accept_alias(parser)}};
}

SelectColumn parse_keyword_call_item(Parser& parser) {
  std::string name = ascii_upper(parser.take_name());
  if (!parser.at(TokenKind::LParen)) parser.fail_at("Expected '(' after function name");
  return {Expression{parse_function_call(parser, std::move(name)), accept_alias(parser)}};
}

/// Reads SUM(...) and its kin. The argument of the result may be any expression.
Aggregate parse_aggregate_call(Parser& parser) {
  const Parser::Level level(parser);
  Aggregate call;
  call.func = *find_aggregate(parser.take_name());
  parser.expect(TokenKind::LParen);
  call.distinct = parser.accept(TokenKind::Distinct);
  if (call.distinct && parser.at(TokenKind::Star)) parser.fail_at("COUNT(DISTINCT *) is not supported");
  if (call.distinct && call.func != AggregateFunction::Count) parser.fail_at("DISTINCT is only supported for COUNT");
  if (parser.at_literal()) {
    call.argument = make_expr(Literal{parser.take_value()});
  } else if (!parser.accept(TokenKind::Star) && !parser.at(TokenKind::RParen)) {
    call.argument = parse_expr(parser);
  }
  parser.expect(TokenKind::RParen);
  return call;
}

ExprPtr as_function(const Aggregate& call) {
  Function function{std::string(call.distinct ? kCountDistinct : aggregate_name(call.func)), {}};
  if (call.argument) function.args.push_back(call.argument);
  return make_expr(std::move(function));
}

SelectColumn parse_aggregate_item(Parser& parser) {
  Aggregate call = parse_aggregate_call(parser);
  const bool is_plain = !call.argument || call.argument->is<Column>() || call.argument->is<Literal>();
  if (parser.at(TokenKind::Over)) {
    if (!is_plain) parser.fail("Complex aggregate arguments in window functions are not supported");
    ExprPtr expr = continue_arithmetic(parser, parse_over_clause(parser, as_function(call)));
    if (window_calls(*expr).size() > 1) return {Expression{std::move(expr), accept_alias(parser)}};
    return {WindowFunction{std::move(expr), accept_alias(parser)}};
  }
  if (!is_plain || at_arithmetic(parser))
    return {Expression{continue_arithmetic(parser, as_function(call)), accept_alias(parser)}};
  call.alias = accept_alias(parser);
  return {std::move(call)};
}

SelectColumn parse_expression_item(Parser& parser) { return finish_item(parser, parse_expr(parser)); }

using ItemRule = SelectColumn (*)(Parser&);

/// Returns null if the token starts no item.
ItemRule find_item_rule(const Parser& parser) {
  using enum TokenKind;
  // clang-format off
  switch (parser.peek()) {
    case Identifier: return parse_named_item;
    case Star: return parse_star_item;
    case ColumnsKw: return parse_columns_item;
    case Count: case Sum: case Avg: case Min: case Max: return parse_aggregate_item;
    case Left: case Right: case If: case Truncate: case Exclude: case Replace: return parse_keyword_call_item;
    case Not: case Exists: case Cast: case Case: case LParen: case Minus: return parse_expression_item;
    default: return parser.at_literal() ? parse_expression_item : nullptr;
  }
  // clang-format on
}

/// Returns the literal of 5 and of -5.
const Value* as_number(const SqlExpr& expr) {
  const auto* unary = expr.as<UnaryOp>();
  const auto* literal = (unary && unary->op == UnaryOperator::Minus ? *unary->expr : expr).as<Literal>();
  return literal && literal->value.is_number() ? &literal->value : nullptr;
}

/// Makes all numbers of a column of stack() floats, if it holds nothing but numbers and one is a float.
void widen_stack_column(std::vector<ExprPtr>& values, size_t column, size_t width) {
  bool has_float = false;
  for (size_t at = column; at < values.size(); at += width) {
    const Value* number = as_number(*values[at]);
    if (!number) return;
    has_float |= number->is_float();
  }
  for (size_t at = column; has_float && at < values.size(); at += width) {
    values[at] = make_expr(Cast{values[at], DataType::float64});
  }
}

SelectColumn make_stack_item(const ExprPtr& value, const std::string& name) {
  if (const auto* column = value->as<Column>()) return {ColumnAlias{column->name, name}};
  if (const auto call = as_plain_aggregate(*value))
    return {Aggregate{call->func, call->argument, call->distinct, name}};
  return {Expression{value, name}};
}

/// Reads a value as the select item that it becomes, where functions may be named like keywords.
ExprPtr parse_stack_value(Parser& parser) {
  using enum TokenKind;
  const bool is_keyword_call = (parser.at(Left) || parser.at(Right) || parser.at(Truncate)) && parser.at(LParen, 1);
  return is_keyword_call ? parse_function_call(parser, ascii_upper(parser.take_name())) : parse_expr(parser);
}

std::string parse_stack_name(Parser& parser) {
  auto name = accept_alias_name(parser);
  return name ? std::move(*name) : parser.expect_identifier();
}

}  // namespace

Alias accept_alias_name(Parser& parser) {
  if (parser.at(TokenKind::By, 1)) return std::nullopt;  // The word begins a clause, as in SELECT 1 ORDER BY 1.
  if (parser.at(TokenKind::Identifier)) return parser.take_name();
  if (is_alias_keyword(parser.peek()) && !parser.at_parameter()) return ascii_lower(parser.take_name());
  return std::nullopt;
}

std::vector<SelectColumn> parse_select_items(Parser& parser) {
  std::vector<SelectColumn> items;
  while (const ItemRule parse_item = find_item_rule(parser)) {
    const uint64_t start = parser.weight();
    items.push_back(parse_item(parser));
    if (items.back().is<WindowFunction>()) parser.repeat(parser.weight() - start);  // It is stored whole and in parts.
    if (!parser.accept(TokenKind::Comma)) break;
  }
  return items;
}

std::vector<std::vector<SelectColumn>> parse_stack_rows(Parser& parser) {
  const Parser::Level level(parser);
  parser.advance(2);
  const auto count = parser.accept_count();
  if (!count) parser.fail(kStackRowCountMessage);
  parser.expect(TokenKind::Comma);
  std::vector<ExprPtr> values = parser.comma_list(parse_stack_value);
  parser.expect(TokenKind::RParen);
  parser.expect(TokenKind::As);
  const auto names = parser.in_parentheses([](Parser& inside) { return inside.comma_list(parse_stack_name); });

  uint64_t expected;
  if (__builtin_mul_overflow(*count, names.size(), &expected)) parser.fail(kStackRowCountMessage);
  if (expected != values.size()) {
    parser.fail(concat("STACK expected ", expected, " values for ", *count, " rows and ", names.size(),
                       " columns, got ", values.size()));
  }
  for (size_t column = 0; column < names.size(); ++column) widen_stack_column(values, column, names.size());
  std::vector<std::vector<SelectColumn>> rows(*count);
  for (size_t at = 0; at < values.size(); ++at) {
    rows[at / names.size()].push_back(make_stack_item(values[at], names[at % names.size()]));
  }
  return rows;
}

}  // namespace quorvane::sql
