// The clauses of SELECT, and set operations.
#include "query/ast/operator_chains.h"
#include "query/parser/grammar.h"

namespace quorvane::sql {
namespace {

ExprPtr parse_group_key(Parser& parser) {
  if (!parser.at(TokenKind::Identifier)) parser.fail("Expected column name or expression in GROUP BY");
  return parser.at(TokenKind::LParen, 1) ? parse_key_expr(parser) : make_expr(Column{parse_column_path(parser)});
}

void skip_grouping_sets(Parser& parser) {
  if (!parser.accept_word("SETS")) parser.fail("Expected SETS after GROUPING");
  parser.expect(TokenKind::LParen);
  const auto length = parser.distance_to_closing_parenthesis();
  if (!length) parser.fail("Unterminated GROUPING SETS clause");
  parser.advance(*length + 1);
}

/// Returns the word that asks for more than plain groups, also where it is written like a call.
std::optional<std::string> accept_grouping(Parser& parser, const std::vector<ExprPtr>& keys) {
  std::optional<std::string> grouping;
  for (const std::string_view word : {"ROLLUP", "CUBE"}) {
    for (const ExprPtr& key : keys) {
      if (key->is<Function>() && equals_ignoring_case(key->as<Function>()->name, word)) grouping = word;
    }
  }
  if (parser.at(TokenKind::With) && (parser.at_word("ROLLUP", 1) || parser.at_word("CUBE", 1))) {
    parser.advance();
    grouping = ascii_upper(parser.take_name());
  }
  if (parser.accept_word("GROUPING")) {
    skip_grouping_sets(parser);
    grouping = "GROUPING SETS";
  }
  return grouping;
}

void parse_clauses_after_items(Parser& parser, SelectStatement& select, const FromItem* source) {
  if (source && parser.at(TokenKind::From)) parser.fail_at("A branch of a multi-table INSERT cannot have its own FROM");
  if (source) select.from = *source;
  if (parser.accept(TokenKind::From)) select.from = parse_from_item(parser);
  select.joins = parse_joins(parser);
  if (parser.accept(TokenKind::Where)) select.where_clause = parse_expr(parser);
  parse_grouping_clauses(parser, select);
}

SqlStatement parse_plain_select(Parser& parser, const FromItem* source) {
  SqlStatement query;
  auto& select = std::get<SelectStatement>(query.kind);
  select.distinct = parser.accept(TokenKind::Distinct);
  if (select.distinct && parser.accept(TokenKind::On)) select.distinct_on = parser.in_parentheses(parse_column_list);
  select.columns = parse_select_items(parser);
  if (select.columns.empty()) parser.fail_at("Expected column list after SELECT");
  parse_clauses_after_items(parser, select, source);
  return query;
}

bool at_stack(const Parser& parser) {
  return parser.at_word("STACK") && parser.at(TokenKind::LParen, 1) && parser.at(TokenKind::IntLit, 2) &&
         parser.at(TokenKind::Comma, 3);
}

/// Stays out of line: its frame is large, and its callers recurse.
[[gnu::noinline]] SqlStatement unite_stack_rows(const std::vector<std::vector<SelectColumn>>& rows,
                                                const SelectStatement& rest) {
  const auto branch = [&](const std::vector<SelectColumn>& row) {
    SelectStatement select = rest;
    select.columns.insert(select.columns.begin(), row.begin(), row.end());
    return select;
  };
  if (rows.size() == 1) return branch(rows.front());
  UnionStatement all;
  all.first = make_node<SelectStatement>(branch(rows.front()));
  for (const auto& row : std::span(rows).subspan(1)) {
    all.rest.push_back({SetOp::Union, true, make_node<SelectStatement>(branch(row))});
  }
  return all;
}

/// Makes one SELECT of each row, with all that follows the names, and joins them by UNION ALL.
SqlStatement parse_stack_select(Parser& parser, const FromItem* source) {
  const auto rows = parse_stack_rows(parser);
  const uint64_t start = parser.weight();
  const auto rest = std::make_unique<SelectStatement>();
  if (parser.accept(TokenKind::Comma)) rest->columns = parse_select_items(parser);
  parse_clauses_after_items(parser, *rest, source);
  parser.repeat(parser.weight() - start, rows.size() - 1);
  return unite_stack_rows(rows, *rest);
}

std::optional<SetOp> accept_set_operator(Parser& parser) {
  if (parser.accept(TokenKind::Union)) return SetOp::Union;
  if (parser.accept(TokenKind::Intersect)) return SetOp::Intersect;
  if (parser.accept(TokenKind::Except)) return SetOp::Except;
  return std::nullopt;
}

std::optional<uint64_t> accept_count_after(Parser& parser, TokenKind keyword) {
  if (!parser.accept(keyword)) return std::nullopt;
  const auto count = parser.accept_count();
  if (!count) parser.fail("Expected number after " + ascii_upper(token_kind_name(keyword)));
  return count;
}

void parse_last_clauses(Parser& parser, auto& query) {
  if (parser.accept(TokenKind::Order)) query.order_by = parse_order_by_list(parser);
  query.limit = accept_count_after(parser, TokenKind::Limit);
  query.offset = accept_count_after(parser, TokenKind::Offset);
}

}  // namespace

void parse_grouping_clauses(Parser& parser, SelectStatement& select) {
  if (parser.accept(TokenKind::Group)) {
    parser.expect(TokenKind::By);
    select.group_by = parser.comma_list(parse_group_key);
  }
  select.grouping = accept_grouping(parser, select.group_by);
  if (parser.accept(TokenKind::Having)) select.having = parse_expr(parser);
  if (parser.accept_word("DISTRIBUTE")) {
    parser.expect(TokenKind::By);
    parse_column_list(parser);  // One process has nothing to distribute.
  }
  if (parser.accept_word("SORT")) select.order_by = parse_order_by_list(parser);
}

void parse_order_and_limit(Parser& parser, SelectStatement& select) { parse_last_clauses(parser, select); }

SqlStatement parse_select_body(Parser& parser, const FromItem* source) {
  parser.expect(TokenKind::Select);
  return at_stack(parser) ? parse_stack_select(parser, source) : parse_plain_select(parser, source);
}

Node<SelectStatement> parse_select(Parser& parser) {
  const auto select = as_select(parse_select_body(parser));
  // Only a whole statement may have ORDER BY after SORT BY.
  if (select->order_by.empty() || !parser.at(TokenKind::Order)) parse_last_clauses(parser, *select);
  return select;
}

SqlStatement parse_set_operations(Parser& parser) {
  SqlStatement query = parse_select_body(parser);
  while (const auto set_op = accept_set_operator(parser)) {
    const bool all = parser.accept(TokenKind::All);
    if (!parser.at(TokenKind::Select)) parser.fail_at("Expected SELECT after set operation");
    append_set_operation(query, *set_op, all, parse_select_body(parser));
  }
  return query;
}

SqlStatement parse_query(Parser& parser) {
  SqlStatement query = parse_set_operations(parser);
  if (auto* select = std::get_if<SelectStatement>(&query.kind)) {
    parse_last_clauses(parser, *select);
  } else {
    parse_last_clauses(parser, std::get<UnionStatement>(query.kind));
  }
  return query;
}

}  // namespace quorvane::sql
