#include "python/statement_shapes.h"

#include <algorithm>
#include <map>

#include "base/error.h"
#include "data/schema.h"
#include "query/parser/tokens.h"

namespace quorvane::python {
namespace {

const std::map<std::string_view, std::string_view> kFamilyOfWord = {
    {"BEGIN", "transaction"},   {"COMMIT", "transaction"}, {"ROLLBACK", "transaction"}, {"SAVEPOINT", "transaction"},
    {"RELEASE", "transaction"}, {"SET", "session"},        {"RESET", "session"},        {"CREATE", "write"},
    {"DROP", "write"},          {"ALTER", "write"},        {"INSERT", "write"},         {"UPDATE", "write"},
    {"DELETE", "write"},        {"TRUNCATE", "write"},     {"COPY", "write"},           {"REINDEX", "write"},
    {"PRAGMA", "write"},        {"SHOW", "write"},
};

const sql::SelectStatement* plain_select(std::span<const sql::SqlStatement> statements) {
  const auto* select = statements.size() == 1 ? statements[0].as<sql::SelectStatement>() : nullptr;
  bool plain = select && select->from && select->from->is<sql::NamedTable>() && select->joins.empty() &&
               !select->distinct && select->group_by.empty() && !select->having && select->order_by.empty() &&
               !select->limit && !select->offset;
  return plain ? select : nullptr;
}

bool selects_star(const sql::SelectStatement& select) {
  const auto* star = select.columns.size() == 1 ? select.columns[0].as<sql::All>() : nullptr;
  return star && star->table.empty();
}

bool is_id(const sql::Name& name) { return name == sql::Name{"", std::string(kIdColumnName)}; }

/// Returns the constants that a condition compares `_id` with.
std::span<const Value> compared_with_id(const sql::SqlExpr& condition) {
  if (const auto* in = condition.as<sql::In>(); in && !in->negated && is_id(in->column)) return in->values;
  const auto* comparison = condition.as<sql::BinaryOp>();
  if (!comparison || comparison->rest[0].op != sql::BinaryOperator::Eq) return {};
  const auto* column = comparison->first->as<sql::Column>();
  const auto* literal = comparison->rest[0].operand->as<sql::Literal>();
  if (!column || !is_id(column->name) || !literal) return {};
  return {&literal->value, 1};
}

}  // namespace

std::string_view route_family(std::string_view text) {
  std::vector<sql::Token> tokens;
  try {
    tokens = sql::tokenize_sql(text);
  } catch (const Error&) {
    return "read";  // The family doesn't matter: the text will fail to parse anyway.
  }
  auto ends_statement = [](const sql::Token& token) {
    return token.kind == sql::TokenKind::Semicolon || token.kind == sql::TokenKind::Eof;
  };
  if (!std::all_of(std::ranges::find_if(tokens, ends_statement), tokens.end(), ends_statement)) return "multi";
  auto family = kFamilyOfWord.find(ascii_upper(tokens[0].spelling(text)));
  return family == kFamilyOfWord.end() ? "read" : family->second;
}

const std::string* created_table(std::span<const sql::SqlStatement> statements) {
  if (statements.size() != 1) return nullptr;
  if (const auto* create = statements[0].as<sql::CreateTable>()) return &create->table;
  const auto* create_as = statements[0].as<sql::CreateTableAs>();
  return create_as ? &create_as->table : nullptr;
}

bool is_like_scan(std::span<const sql::SqlStatement> statements) {
  const sql::SelectStatement* select = plain_select(statements);
  const auto* like = select && select->where_clause ? select->where_clause->as<sql::Like>() : nullptr;
  return like && !like->negated && selects_star(*select);
}

std::optional<IdLookup> as_id_lookup(std::span<const sql::SqlStatement> statements) {
  const sql::SelectStatement* plain = plain_select(statements);
  if (!plain || !plain->where_clause) return {};
  const sql::SelectStatement& select = *plain;
  IdLookup lookup{.table = select.from->as<sql::NamedTable>()->table, .is_list = select.where_clause->is<sql::In>()};
  for (const Value& id : compared_with_id(*select.where_clause)) {
    if (id.kind() != ValueKind::int64) return {};
    lookup.ids.push_back(RowId(id.as_int64()));
  }
  if (lookup.ids.empty()) return {};
  if (selects_star(select)) return lookup;
  for (const sql::SelectColumn& item : select.columns) {
    const auto* column = item.as<sql::Column>();
    if (!column || !column->name.table.empty()) return {};
    lookup.columns.push_back(column->name.column);
  }
  return lookup;
}

std::optional<sql::SelectStatement> plain_aggregates(std::span<const sql::SqlStatement> statements) {
  const sql::SelectStatement* select = plain_select(statements);
  auto is_plain = [](const sql::SelectColumn& item) {
    return item.is<sql::Aggregate>() && !item.as<sql::Aggregate>()->distinct;
  };
  if (!select || !std::ranges::all_of(select->columns, is_plain)) return {};
  return sql::SelectStatement{.columns = select->columns};
}

}  // namespace quorvane::python
