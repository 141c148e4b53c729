// Expressions, from the lowest precedence to the highest: OR, AND, NOT, one comparison or test, + and -,
// * and / and %, a leading minus, and the operands.
#include "query/ast/operator_chains.h"
#include "query/parser/grammar.h"

namespace quorvane::sql {
namespace {

std::optional<BinaryOperator> binary_operator(TokenKind kind) {
  // clang-format off
  switch (kind) {
    case TokenKind::Eq: return BinaryOperator::Eq;
    case TokenKind::NotEq: return BinaryOperator::NotEq;
    case TokenKind::Lt: return BinaryOperator::Lt;
    case TokenKind::Le: return BinaryOperator::Le;
    case TokenKind::Gt: return BinaryOperator::Gt;
    case TokenKind::Ge: return BinaryOperator::Ge;
    case TokenKind::And: return BinaryOperator::And;
    case TokenKind::Or: return BinaryOperator::Or;
    case TokenKind::Plus: return BinaryOperator::Add;
    case TokenKind::Minus: return BinaryOperator::Sub;
    case TokenKind::Star: return BinaryOperator::Mul;
    case TokenKind::Slash: return BinaryOperator::Div;
    case TokenKind::Percent: return BinaryOperator::Mod;
    default: return std::nullopt;
  }
  // clang-format on
}

std::optional<BinaryOperator> accept_operator(Parser& parser, Precedence precedence) {
  const auto op = binary_operator(parser.peek());
  if (!op || precedence_of(*op) != precedence) return std::nullopt;
  parser.advance();
  return op;
}

ExprPtr continue_chain(Parser& parser, ExprPtr first, Precedence precedence, ExprPtr (*parse_operand)(Parser&)) {
  auto op = accept_operator(parser, precedence);
  if (!op) return first;
  BinaryOp chain{std::move(first), {}};
  do {
    chain.rest.push_back({*op, parse_operand(parser)});
  } while ((op = accept_operator(parser, precedence)));
  return make_chain(std::move(chain));
}

ExprPtr parse_prefixed(Parser& parser, UnaryOperator op, ExprPtr (*parse_operand)(Parser&)) {
  const Parser::Level level(parser);
  parser.advance();
  return make_expr(UnaryOp{op, parse_operand(parser)});
}

ExprPtr parse_parenthesised(Parser& parser) {
  const Parser::Level level(parser);
  if (parser.at(TokenKind::Select, 1)) return make_expr(ScalarSubquery{parser.in_parentheses(parse_select)});
  return make_expr(Paren{parser.in_parentheses(parse_expr)});
}

ExprPtr parse_exists(Parser& parser) {
  const Parser::Level level(parser);
  parser.advance();
  if (parser.at(TokenKind::LParen) && !parser.at(TokenKind::Select, 1))
    parser.fail("EXISTS requires a SELECT subquery");
  return make_expr(ExistsSubquery{parser.in_parentheses(parse_select)});
}

ExprPtr parse_cast(Parser& parser) {
  const Parser::Level level(parser);
  parser.advance();
  parser.expect(TokenKind::LParen);
  ExprPtr expr = parse_expr(parser);
  parser.expect(TokenKind::As);
  if (!parser.at(TokenKind::Identifier)) parser.fail_got("Expected type name after AS in CAST()");
  const DataType type = cast_type_from_name(parser.take_name());
  parser.expect(TokenKind::RParen);
  return make_expr(Cast{std::move(expr), type});
}

ExprPtr parse_case(Parser& parser) {
  const Parser::Level level(parser);
  parser.advance();
  const uint64_t start = parser.weight();
  const ExprPtr operand = parser.at(TokenKind::When) ? nullptr : parse_expr(parser);
  const uint64_t operand_weight = parser.weight() - start;
  Case result;
  while (parser.accept(TokenKind::When)) {
    ExprPtr condition = parse_expr(parser);
    if (operand) condition = make_binary(operand, BinaryOperator::Eq, std::move(condition));
    if (!result.when_then.empty()) parser.repeat(operand_weight);
    parser.expect(TokenKind::Then);
    result.when_then.emplace_back(std::move(condition), parse_expr(parser));
  }
  if (parser.accept(TokenKind::Else)) result.else_expr = parse_expr(parser);
  parser.expect(TokenKind::End);
  return make_expr(std::move(result));
}

ExprPtr parse_array_literal(Parser& parser) {
  parser.advance();
  ArrayLiteral array;
  while (!parser.at(TokenKind::RBracket) && !parser.at(TokenKind::Eof)) {
    const double sign = !parser.accept(TokenKind::Plus) && parser.accept(TokenKind::Minus) ? -1 : 1;
    if (!parser.at(TokenKind::IntLit) && !parser.at(TokenKind::FloatLit)) {
      parser.fail_got("Array literal must contain numbers");
    }
    array.values.push_back(sign * parser.take_value().to_double());
    parser.accept(TokenKind::Comma);
  }
  parser.expect(TokenKind::RBracket);
  return make_expr(std::move(array));
}

ExprPtr parse_match(Parser& parser) {
  const bool fuzzy = parser.at_word("FUZZY_MATCH");
  parser.advance(2);
  auto query = parser.accept_string();
  if (!query) parser.fail_got("MATCH() requires a string literal");
  parser.expect(TokenKind::RParen);
  return make_expr(FtsMatch{std::move(*query), fuzzy});
}

ExprPtr parse_named_operand(Parser& parser) {
  if (!parser.at(TokenKind::LParen, 1)) return make_expr(Column{parse_column_path(parser)});
  if (parser.at_word("MATCH") || parser.at_word("FUZZY_MATCH")) return parse_match(parser);
  return parse_over_clause(parser, parse_function_call(parser, parser.take_name()));
}

ExprPtr parse_keyword_call(Parser& parser) { return parse_function_call(parser, ascii_lower(parser.take_name())); }

ExprPtr parse_simple_operand(Parser& parser) {
  if (parser.at_literal()) {
    std::optional<std::string> spelling = parser.parameter_text();
    return make_expr(Literal{parser.take_value(), std::move(spelling)});
  }
  if (parser.at(TokenKind::Variable)) return make_expr(Variable{parser.take_name()});
  parser.fail("Unexpected token in expression: " + parser.token_text());
}

ExprPtr parse_operand(Parser& parser) {
  // clang-format off
  switch (parser.peek()) {
    case TokenKind::Identifier: return parse_named_operand(parser);
    case TokenKind::Minus: return parse_prefixed(parser, UnaryOperator::Minus, parse_operand);
    case TokenKind::LParen: return parse_parenthesised(parser);
    case TokenKind::Exists: return parse_exists(parser);
    case TokenKind::Cast: return parse_cast(parser);
    case TokenKind::Case: return parse_case(parser);
    case TokenKind::LBracket: return parse_array_literal(parser);
    case TokenKind::Count: case TokenKind::Sum: case TokenKind::Avg: case TokenKind::Min: case TokenKind::Max:
      return parse_over_clause(parser, parse_keyword_call(parser));
    case TokenKind::If: case TokenKind::Replace: return parse_keyword_call(parser);
    default: return parse_simple_operand(parser);
  }
  // clang-format on
}

ExprPtr parse_product(Parser& parser) {
  return continue_chain(parser, parse_operand(parser), Precedence::Product, parse_operand);
}

const Name& tested_column(Parser& parser, const ExprPtr& left, std::string_view test) {
  const auto* column = left->as<Column>();
  if (!column) parser.fail(concat(test, " requires column on left side"));
  return column->name;
}

/// Takes a word in double quotes for a string. A bare word would look like a column, which it cannot be.
std::string parse_pattern(Parser& parser, std::string_view test) {
  if (parser.spelling().starts_with('"')) return parser.take_name();
  auto pattern = parser.accept_string();
  if (!pattern) parser.fail(concat(test, " pattern must be a string literal"));
  return std::move(*pattern);
}

ExprPtr parse_like(Parser& parser, const ExprPtr& left, bool negated) {
  return make_expr(Like{tested_column(parser, left, "LIKE"), parse_pattern(parser, "LIKE"), negated});
}

ExprPtr parse_regexp(Parser& parser, const ExprPtr& left, bool negated) {
  std::string pattern = parse_pattern(parser, "REGEXP");
  if (const auto* column = left->as<Column>()) return make_expr(Regexp{column->name, std::move(pattern), negated});
  ExprPtr call = make_expr(Function{"REGEXP_LIKE", {left, make_expr(Literal{Value::string(std::move(pattern))})}});
  return negated ? make_expr(UnaryOp{UnaryOperator::Not, std::move(call)}) : call;
}

In parse_in_list(Parser& parser) {
  In in;
  while (parser.at_literal() || parser.at(TokenKind::Minus)) {
    if (auto spelling = parser.parameter_text()) in.spellings.emplace_back(in.values.size(), std::move(*spelling));
    in.values.push_back(parse_literal_value(parser));
    if (!parser.accept(TokenKind::Comma)) break;
  }
  return in;
}

ExprPtr parse_in(Parser& parser, const ExprPtr& left, bool negated) {
  const Name& column = tested_column(parser, left, "IN");
  if (!parser.at(TokenKind::Select, 1)) {
    In in = parser.in_parentheses(parse_in_list);
    in.column = column;
    in.negated = negated;
    return make_expr(std::move(in));
  }
  const Parser::Level level(parser);
  return make_expr(InSubquery{column, parser.in_parentheses(parse_select), negated});
}

ExprPtr parse_between(Parser& parser, const ExprPtr& left, uint64_t left_weight, bool negated) {
  using enum BinaryOperator;
  ExprPtr low = parse_arithmetic(parser);
  parser.expect(TokenKind::And);
  ExprPtr high = parse_arithmetic(parser);
  if (const auto* column = left->as<Column>()) return make_expr(Between{column->name, low, high, negated});
  parser.repeat(left_weight);
  if (negated) return make_binary(make_binary(left, Lt, low), Or, make_binary(left, Gt, high));
  return make_binary(make_binary(left, Ge, low), And, make_binary(left, Le, high));
}

ExprPtr parse_is_null(Parser& parser, const ExprPtr& left) {
  const Name& column = tested_column(parser, left, "IS NULL");
  const bool negated = parser.accept(TokenKind::Not);
  parser.expect(TokenKind::Null);
  return make_expr(IsNull{column, negated});
}

ExprPtr parse_predicate(Parser& parser) {
  const uint64_t start = parser.weight();
  ExprPtr left = parse_arithmetic(parser);
  if (const auto op = accept_operator(parser, Precedence::Comparison)) {
    return make_binary(std::move(left), *op, parse_arithmetic(parser));
  }
  if (parser.accept(TokenKind::Is)) return parse_is_null(parser, left);
  const bool negated = parser.accept(TokenKind::Not);
  if (parser.accept(TokenKind::Like)) return parse_like(parser, left, negated);
  if (parser.accept(TokenKind::Regexp)) return parse_regexp(parser, left, negated);
  if (parser.accept(TokenKind::In)) return parse_in(parser, left, negated);
  if (parser.accept(TokenKind::Between)) return parse_between(parser, left, parser.weight() - start, negated);
  if (negated) parser.fail_at("Expected LIKE/IN/BETWEEN/REGEXP after NOT");
  return left;
}

ExprPtr parse_negation(Parser& parser) {
  return parser.at(TokenKind::Not) ? parse_prefixed(parser, UnaryOperator::Not, parse_negation)
                                   : parse_predicate(parser);
}

ExprPtr parse_conjunction(Parser& parser) {
  return continue_chain(parser, parse_negation(parser), Precedence::And, parse_negation);
}

}  // namespace

ExprPtr parse_expr(Parser& parser) {
  return continue_chain(parser, parse_conjunction(parser), Precedence::Or, parse_conjunction);
}

ExprPtr parse_arithmetic(Parser& parser) { return continue_arithmetic(parser, parse_operand(parser)); }

ExprPtr continue_arithmetic(Parser& parser, ExprPtr first) {
  ExprPtr product = continue_chain(parser, std::move(first), Precedence::Product, parse_operand);
  return continue_chain(parser, std::move(product), Precedence::Sum, parse_product);
}

}  // namespace quorvane::sql
