// MATCH becomes a test of `_id` against a set, and FTS_SCORE a lookup by `_id`.

#include <algorithm>
#include <set>

#include "fts/config.h"
#include "query/ast/forms.h"
#include "query/ast/walk.h"
#include "query/binder/binder.h"
#include "query/binder/text_search.h"
#include "query/expressions/membership.h"
#include "query/expressions/score_lookup.h"

namespace quorvane {
namespace {

const StoredTable* table_of_ids(const BoundSource&, size_t column);

const StoredTable* table_of_ids(const BoundSelect& select, size_t output) {
  for (const BoundSource& source : select.sources)
    if (auto column = std::ranges::find(source.columns, select.output[output].slot); column != source.columns.end())
      return table_of_ids(source, column - source.columns.begin());
  return nullptr;
}

/// Returns the stored table whose `_id` a column of the source shows, or null.
const StoredTable* table_of_ids(const BoundSource& source, size_t column) {
  if (auto* stored = std::get_if<StoredTable>(&source.rows)) return column == 0 ? stored : nullptr;
  if (auto* derived = std::get_if<DerivedTable>(&source.rows)) return table_of_ids(*derived->select, column);
  if (auto* shared = std::get_if<std::shared_ptr<SharedRows>>(&source.rows)) {
    if ((*shared)->query) (*shared)->searched = (*shared)->query->select;
    return (*shared)->searched ? table_of_ids(*(*shared)->searched, column) : nullptr;
  }
  auto* sets = std::get_if<SetOperations>(&source.rows);
  const StoredTable* common = sets ? table_of_ids(*sets->branches.front().select, column) : nullptr;
  auto agrees = [&](const SetBranch& branch) {
    const StoredTable* table = table_of_ids(*branch.select, column);
    return table && table->table == common->table;
  };
  return common && std::ranges::all_of(sets->branches, agrees) ? common : nullptr;
}

void require_fts_enabled(const TableRef& table) {
  if (!fts::is_fts_enabled(*table.database, table.name))
    throw Error{ErrorKind::invalid_data, "FTS is disabled for table '", table.name, "'"};
}

/// Returns the one query that the statement's own clauses pass to MATCH.
std::string default_query(const sql::SelectStatement& statement) {
  std::set<std::string> queries;
  const sql::SelectStatement clauses{.columns = statement.columns,
                                     .where_clause = statement.where_clause,
                                     .having = statement.having,
                                     .order_by = statement.order_by};
  sql::for_each_expr(clauses, [&](const sql::SqlExpr& expr) {
    if (auto* match = expr.as<sql::FtsMatch>(); match && !match->fuzzy) queries.insert(match->query);
    return sql::subquery_of(expr) ? sql::Walk::past : sql::Walk::inside;
  });
  if (queries.size() != 1)
    throw Error{ErrorKind::invalid_input,
                "FTS_SCORE() requires exactly one MATCH() query or an explicit string argument"};
  return *queries.begin();
}

}  // namespace

/// Returns the stored table whose `_id` the first source shows, and that column. If there is none, the current table is
/// searched for the ids in any column named `_id`.
std::pair<StoredTable, SourceColumn> SelectBinder::find_searched_table() const {
  if (!select_->sources.empty()) {
    const NamedSource& first = columns_.sources().front();
    std::vector<SourceColumn> candidates;
    if (SourceColumn named = column_of(first, kIdColumnName)) candidates.push_back(named);
    for (size_t position = 0; position < first.columns.size(); ++position) candidates.push_back({&first, position});
    for (SourceColumn column : candidates) {
      if (const StoredTable* table = table_of_ids(select_->sources.front(), column.position)) {
        require_fts_enabled(table->table);
        return {*table, column};
      }
    }
  }
  const TableRef current = bind_context_.memo->current_table();
  require_fts_enabled(current);
  return {bind_context_.memo->stored_table(current), columns_.first_named(kIdColumnName)};
}

BoundPtr SelectBinder::bind_text_search(const sql::SqlExpr& call, Clause clause) {
  using enum TextSearch::Kind;
  auto [table, id_column] = find_searched_table();
  TextSearch wanted{.table = std::move(table)};
  if (auto* predicate = call.as<sql::FtsMatch>()) {
    wanted.kind = predicate->fuzzy ? fuzzy_match : match;
    wanted.query = predicate->query;
  } else {
    const auto& argument = call.as<sql::FtsScore>()->query;
    wanted.kind = argument ? score : score_of_match;
    wanted.query =
        argument ? *argument : default_query(select_->statement ? *select_->statement : sql::SelectStatement{});
  }

  const bool is_score = call.is<sql::FtsScore>();
  BoundPtr id = read_column(id_column, clause);
  if (!id) throw Error{ErrorKind::not_found, "Column: _id"};
  if (id->kind() != Kind::integer)
    throw Error{ErrorKind::invalid_data, is_score ? "FTS_SCORE()" : "FTS", " requires an Int64 or UInt64 _id column"};

  std::vector<std::shared_ptr<TextSearch>>& known = bind_context_.memo->text_searches;
  auto found = std::ranges::find_if(known, [&](const auto& search) {
    return search->kind == wanted.kind && search->query == wanted.query && search->table.table == wanted.table.table;
  });
  if (found == known.end()) found = known.insert(found, std::make_shared<TextSearch>(std::move(wanted)));
  const TextSearch& search = *select_->text_searches.emplace_back(*found);
  return is_score ? make_score_lookup(std::move(id), search.ids, search.scores)
                  : make_in_ids(std::move(id), search.ids);
}

}  // namespace quorvane
