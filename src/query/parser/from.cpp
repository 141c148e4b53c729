// The sources of a query and its joins.
#include "query/parser/errors.h"
#include "query/parser/grammar.h"

namespace quorvane::sql {
namespace {

/// Refuses the kinds of join that don't exist. Taken for an alias, ANTI would give the opposite answer.
void refuse_unknown_join(const Parser& parser) {
  using enum TokenKind;
  if (!parser.at(Identifier) || parser.peek(1) < Join || parser.peek(1) > Cross) return;
  for (const std::string_view word : {"SEMI", "ANTI"}) {
    if (!equals_ignoring_case(parser.spelling(), word)) continue;
    parser.fail_at(concat(word, " JOIN is not supported; write LEFT ", word, " JOIN"));
  }
  for (const std::string_view word : {"NATURAL", "ASOF"}) {
    if (!equals_ignoring_case(parser.spelling(), word)) continue;
    parser.fail_at(concat(word, " JOIN is not supported; write the condition after ON"));
  }
}

Alias accept_any_alias(Parser& parser) {
  refuse_unknown_join(parser);
  if (!parser.at(TokenKind::Identifier)) return std::nullopt;
  return parser.take_name();
}

/// Leaves a mistyped keyword unread, so that FROM t WHRE x = 1 fails at the typo.
Alias accept_likely_alias(Parser& parser) {
  const bool is_typo =
      parser.at(TokenKind::Identifier) && parser.name().size() >= 4 && is_clause_keyword(parser.name());
  return is_typo ? std::nullopt : accept_any_alias(parser);
}

Alias accept_file_alias(Parser& parser) {
  return parser.accept(TokenKind::As) ? parser.expect_identifier() : accept_likely_alias(parser);
}

Alias accept_table_alias(Parser& parser) {
  const bool begins_clause = parser.at_word("SORT") || parser.at_word("LATERAL") || parser.at_word("DISTRIBUTE");
  return begins_clause ? std::nullopt : accept_likely_alias(parser);
}

std::string parse_subquery_alias(Parser& parser, std::string_view message) {
  Alias alias = parser.accept(TokenKind::As) ? parser.expect_identifier() : accept_any_alias(parser);
  if (!alias) parser.fail(message);
  return std::move(*alias);
}

bool at_call(const Parser& parser, std::string_view name) {
  return parser.at(TokenKind::LParen, 1) && parser.at_word(name);
}

FromItem parse_table_function(Parser& parser) {
  using enum TokenKind;
  const std::string name = parser.take_name();
  parser.advance();
  auto file = parser.accept_string();
  if (!file) parser.fail_got(concat("Expected file path string in ", name, "()"));
  Options options;
  while (parser.accept(Comma)) {
    std::string key = ascii_lower(parser.expect_identifier());
    parser.expect(Eq);
    auto value = accept_setting(parser, {StringLit, IntLit, FloatLit, True, False});
    if (!value) parser.fail_got("Expected option value");
    options.emplace_back(std::move(key), std::move(*value));
  }
  parser.expect(RParen);
  return {TableFunction{ascii_upper(name), std::move(*file), std::move(options), accept_file_alias(parser)}};
}

FromItem parse_topk_table(Parser& parser) {
  const Parser::Level level(parser);
  parser.advance();
  auto [column, query, k, metric] = parser.in_parentheses(parse_topk_arguments);
  return {TopkDistanceTable{std::move(column), std::move(query), k, std::move(metric), accept_file_alias(parser)}};
}

/// Reads a table or a file. The alias of a table is read differently after FROM and after JOIN.
FromItem parse_stored_source(Parser& parser, std::string_view after, Alias (*accept_alias)(Parser&)) {
  if (auto file = parser.accept_string()) return {DirectFile{std::move(*file), accept_file_alias(parser)}};
  if (!parser.at(TokenKind::Identifier)) parser.fail(concat("Expected table name after ", after));
  if (at_call(parser, "READ_CSV") || at_call(parser, "READ_JSON") || at_call(parser, "READ_PARQUET")) {
    return parse_table_function(parser);
  }
  return {NamedTable{parse_table_name(parser),
                     parser.accept(TokenKind::As) ? parser.expect_identifier() : accept_alias(parser)}};
}

FromItem parse_derived_table(Parser& parser) {
  const Parser::Level level(parser);
  if (!parser.at(TokenKind::Select)) parser.fail_at("Expected SELECT after FROM (");
  Node<SqlStatement> query = make_statement(parse_set_operations(parser));
  parser.expect(TokenKind::RParen);
  return {Subquery{std::move(query), parse_subquery_alias(parser, "Derived table in FROM requires an alias")}};
}

FromItem parse_joined_source(Parser& parser) {
  if (!parser.accept(TokenKind::LParen)) return parse_stored_source(parser, "JOIN", accept_any_alias);
  const Parser::Level level(parser);
  if (!parser.at(TokenKind::Select)) parser.fail("Expected SELECT inside JOIN subquery parentheses");
  Node<SqlStatement> query = make_statement(*parse_select(parser));
  parser.expect(TokenKind::RParen);
  return {Subquery{std::move(query), parse_subquery_alias(parser, "JOIN subquery requires an alias")}};
}

/// Reads the words before JOIN.
std::optional<JoinType> accept_join_kind(Parser& parser) {
  const auto outer = [&](JoinType type) {
    parser.accept(TokenKind::Outer);
    return type;
  };
  if (parser.at(TokenKind::Join) || parser.accept(TokenKind::Inner)) return JoinType::Inner;
  if (parser.accept(TokenKind::Cross)) return JoinType::Cross;
  if (parser.accept(TokenKind::Right)) return outer(JoinType::Right);
  if (parser.accept(TokenKind::Full)) return outer(JoinType::Full);
  if (!parser.accept(TokenKind::Left)) return std::nullopt;
  if (parser.accept_word("SEMI")) return JoinType::Semi;
  if (parser.accept_word("ANTI")) return JoinType::Anti;
  return outer(JoinType::Left);
}

std::optional<JoinType> accept_join(Parser& parser) {
  refuse_unknown_join(parser);
  if (parser.accept(TokenKind::Comma)) return JoinType::Cross;
  const auto type = accept_join_kind(parser);
  if (type) parser.expect(TokenKind::Join);
  return type;
}

ExprPtr parse_join_condition(Parser& parser, JoinType type) {
  if (type == JoinType::Cross) return make_expr(Literal{Value::boolean(true)});
  parser.expect(TokenKind::On);
  return parse_expr(parser);
}

}  // namespace

FromItem parse_from_item(Parser& parser) {
  if (parser.accept(TokenKind::LParen)) return parse_derived_table(parser);
  if (at_call(parser, "TOPK_DISTANCE")) return parse_topk_table(parser);
  return parse_stored_source(parser, "FROM", accept_table_alias);
}

std::vector<JoinClause> parse_joins(Parser& parser) {
  std::vector<JoinClause> joins;
  const auto add = [&](JoinType type, FromItem (*parse_source)(Parser&)) {
    joins.push_back({type, parse_source(parser), parse_join_condition(parser, type)});
  };
  while (const auto type = accept_join(parser)) {
    parser.accept(TokenKind::Join);  // One JOIN too many is forgiven.
    add(*type, parse_joined_source);
  }
  while (parser.accept_word("LATERAL")) add(JoinType::Cross, parse_lateral_view);
  return joins;
}

}  // namespace quorvane::sql
