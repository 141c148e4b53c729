#include "query/parser/parse.h"

#include "query/parser/grammar.h"

namespace quorvane::sql {
namespace {

/// Skips semicolons and tells whether anything follows them.
bool has_more(Parser& parser) {
  while (parser.accept(TokenKind::Semicolon)) continue;
  return !parser.at(TokenKind::Eof);
}

void expect_end(Parser& parser) {
  if (has_more(parser)) parser.fail_suggesting(concat("Unexpected token ", parser.token_text(), " after statement"));
}

std::vector<SqlStatement> parse_all(Parser parser) {
  std::vector<SqlStatement> statements;
  while (has_more(parser)) statements.push_back(parse_statement(parser));
  return statements;
}

}  // namespace

std::vector<SqlStatement> parse_sql_statements(std::string_view text, std::span<const Parameter> parameters) {
  return parse_all({text, parameters});
}

std::vector<SqlStatement> parse_tokens(std::string_view text, std::span<const Token> tokens,
                                       std::span<const Parameter> parameters) {
  return parse_all({text, parameters, tokens});
}

SqlStatement parse_sql(std::string_view text, std::span<const Parameter> parameters) {
  Parser parser(text, parameters);
  SqlStatement statement = parse_statement(parser);
  expect_end(parser);
  return statement;
}

SelectStatement parse_filter(std::string_view text) {
  Parser parser(text, {});
  SelectStatement select;
  select.columns.push_back({All{}});
  select.where_clause = parse_expr(parser);
  parse_grouping_clauses(parser, select);
  parse_order_and_limit(parser, select);
  expect_end(parser);
  return select;
}

ExprPtr parse_condition(std::string_view text) {
  Parser parser(text, {});
  ExprPtr condition = parse_expr(parser);
  expect_end(parser);
  return condition;
}

}  // namespace quorvane::sql
