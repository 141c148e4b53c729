// What follows the name of a function: arguments, subscripts and OVER, with the ORDER BY list.
#include "query/parser/grammar.h"

namespace quorvane::sql {
namespace {

ExprPtr parse_explode_rename(Parser& parser) {
  ExplodeRename explode{parse_expr(parser), {}};
  while (parser.accept(TokenKind::Comma)) {
    auto name = parser.accept_string();
    if (!name) parser.fail_got("explode_rename: column names must be string literals");
    explode.names.push_back(std::move(*name));
  }
  if (explode.names.size() < 2) parser.fail("explode_rename: requires at least 2 column name arguments");
  return make_expr(std::move(explode));
}

ExprPtr parse_topk_distance(Parser& parser) { return make_expr(parse_topk_arguments(parser)); }

ExprPtr parse_fts_score(Parser& parser) {
  auto query = parser.accept_string();
  if (!query && !parser.at(TokenKind::RParen)) parser.fail_got("FTS_SCORE() accepts no argument or one string literal");
  return make_expr(FtsScore{std::move(query)});
}

/// The functions that have a grammar and a kind of node of their own.
constexpr std::pair<std::string_view, ExprPtr (*)(Parser&)> kSpecialCalls[] = {
    {"EXPLODE_RENAME", parse_explode_rename}, {"TOPK_DISTANCE", parse_topk_distance}, {"FTS_SCORE", parse_fts_score}};

ExprPtr parse_ordinary_call(Parser& parser, std::string name) {
  parser.expect(TokenKind::LParen);
  Function call{std::move(name), {}};
  const bool is_count = equals_ignoring_case(call.name, "COUNT");
  if (parser.accept(TokenKind::Distinct)) {
    if (!is_count) parser.fail("DISTINCT in expression aggregates is only supported for COUNT");
    call.name = kCountDistinct;
    if (!parser.at(TokenKind::RParen)) call.args = parser.comma_list(parse_expr);
  } else if (!(is_count && parser.accept(TokenKind::Star)) && !parser.at(TokenKind::RParen)) {
    call.args = parser.comma_list(parse_expr);
  }
  parser.expect(TokenKind::RParen);
  return make_expr(std::move(call));
}

/// Reads PRECEDING or FOLLOWING, and tells whether it was the first.
bool parse_direction(Parser& parser, std::string_view where) {
  if (parser.accept_word("PRECEDING")) return true;
  if (parser.accept_word("FOLLOWING")) return false;
  const std::string found = parser.at(TokenKind::Identifier) ? ascii_lower(parser.name()) : parser.token_text();
  parser.fail(concat("Expected PRECEDING or FOLLOWING ", where, ", got ", found));
}

int64_t parse_frame_count(Parser& parser) {
  if (!parser.accept(TokenKind::Minus)) return parser.at(TokenKind::IntLit) ? parser.take_value().as_int64() : 0;
  const auto count = parser.accept_count();
  if (!count) parser.fail_got("Expected a number after '-' in window frame bound");
  return -static_cast<int64_t>(*count);
}

WindowFrameBound parse_frame_bound(Parser& parser) {
  if (parser.accept_word("CURRENT")) {
    if (!parser.accept_word("ROW")) parser.fail_got("Expected ROW after CURRENT");
    return {CurrentRow{}};
  }
  if (parser.accept_word("UNBOUNDED")) {
    if (parse_direction(parser, "after UNBOUNDED")) return {UnboundedPreceding{}};
    return {UnboundedFollowing{}};
  }
  const int64_t count = parse_frame_count(parser);
  if (parse_direction(parser, "in window frame bound")) return {Preceding{count}};
  return {Following{count}};
}

std::optional<WindowFrame> accept_frame(Parser& parser) {
  const bool rows = parser.accept_word("ROWS");
  if (!rows && !parser.accept_word("RANGE")) return std::nullopt;
  if (!parser.accept(TokenKind::Between)) return WindowFrame{rows, parse_frame_bound(parser), {CurrentRow{}}};
  const WindowFrameBound start = parse_frame_bound(parser);
  parser.expect(TokenKind::And);
  return WindowFrame{rows, start, parse_frame_bound(parser)};
}

/// Returns null if the token starts no such key.
ExprPtr accept_sort_key(Parser& parser) {
  // clang-format off
  switch (parser.peek()) {
    case TokenKind::LParen: case TokenKind::Minus: case TokenKind::LBracket: case TokenKind::FloatLit:
      return parse_key_expr(parser);
    case TokenKind::Count: case TokenKind::Sum: case TokenKind::Avg: case TokenKind::Min: case TokenKind::Max:
      if (parser.at(TokenKind::LParen, 1)) return parse_key_expr(parser);
      return make_expr(Column{{{}, parser.take_name()}});
    case TokenKind::Identifier:
      if (parser.at(TokenKind::LParen, 1)) return parse_key_expr(parser);
      return make_expr(Column{parse_column_path(parser)});
    default:
      return nullptr;
  }
  // clang-format on
}

std::optional<bool> accept_nulls_first(Parser& parser) {
  if (!parser.accept(TokenKind::Nulls)) return std::nullopt;
  if (parser.accept(TokenKind::First)) return true;
  if (parser.accept(TokenKind::Last)) return false;
  return std::nullopt;
}

}  // namespace

TopkDistance parse_topk_arguments(Parser& parser) {
  Name column{{}, parser.expect_identifier()};
  parser.expect(TokenKind::Comma);
  const ExprPtr query = parse_expr(parser);
  const auto* array = query->as<ArrayLiteral>();
  if (!array) parser.fail("topk_distance: second argument must be an array literal [f1, f2, ...]");
  parser.expect(TokenKind::Comma);
  const auto k = parser.accept_count();
  if (!k) parser.fail_got("topk_distance: third argument must be integer k");
  parser.expect(TokenKind::Comma);
  auto metric = parser.accept_string();
  if (!metric) parser.fail_got("topk_distance: fourth argument must be a metric string");
  return {std::move(column), array->values, *k, std::move(*metric)};
}

ExprPtr parse_function_call(Parser& parser, std::string name) {
  Parser::Level level(parser);
  for (const auto& [special, parse_arguments] : kSpecialCalls) {
    if (equals_ignoring_case(name, special)) return parser.in_parentheses(parse_arguments);
  }
  ExprPtr result = parse_ordinary_call(parser, std::move(name));
  while (parser.accept(TokenKind::LBracket)) {
    result = make_expr(ArrayIndex{std::move(result), parse_expr(parser)});
    level.add_above();
    parser.expect(TokenKind::RBracket);
  }
  return result;
}

ExprPtr parse_over_clause(Parser& parser, ExprPtr call) {
  if (!parser.accept(TokenKind::Over)) return call;
  const auto* function = call->as<Function>();
  if (!function) parser.fail("OVER must follow a function call");
  if (function->name == kCountDistinct) parser.fail("COUNT(DISTINCT ...) is not supported in window functions");
  const Parser::Level level(parser);
  Window window{ascii_upper(function->name), function->args, {}, {}, {}};
  parser.expect(TokenKind::LParen);
  if (parser.accept(TokenKind::Partition)) {
    parser.expect(TokenKind::By);
    window.partition_by = parse_column_list(parser);
  }
  if (parser.accept(TokenKind::Order)) window.order_by = parse_order_by_list(parser);
  window.frame = accept_frame(parser);
  parser.expect(TokenKind::RParen);
  return make_expr(std::move(window));
}

std::vector<OrderByClause> parse_order_by_list(Parser& parser) {
  parser.expect(TokenKind::By);
  std::vector<OrderByClause> items;
  do {
    const auto position = parser.accept_count();
    ExprPtr key = position ? nullptr : accept_sort_key(parser);
    if (!position && !key) break;
    const bool descending = !parser.accept(TokenKind::Asc) && parser.accept(TokenKind::Desc);
    items.push_back({std::move(key), position.value_or(0), descending, accept_nulls_first(parser)});
  } while (parser.accept(TokenKind::Comma));
  return items;
}

ExprPtr parse_key_expr(Parser& parser) {
  const uint64_t start = parser.weight();
  ExprPtr key = parse_expr(parser);
  parser.repeat(parser.weight() - start, 2);  // Escaping can make a display text twice as long.
  return key;
}

}  // namespace quorvane::sql
