#include "query/executor/select/table_names.h"

#include <algorithm>

#include "data/storage_error.h"
#include "query/tree/walk.h"
#include "query/views.h"

namespace quorvane {
namespace {

size_t count_sources(const auto& tree, std::string_view name) {
  size_t count = 0;
  sql::for_each_from_item(tree, [&](const sql::FromItem& item) {
    auto* table = item.as<sql::NamedTable>();
    count += table && equals_ignoring_case(table->table, name);
  });
  return count;
}

std::string_view stage_of(const WithQuery& query) {
  const sql::Cte& cte = query.cte;
  if (cte.recursive) return "cte_recursive";
  size_t references = query.references();
  if (references == 0) return {};
  bool inlined = references == 1 && cte.column_aliases.empty() && !cte.body->is<sql::Cte>();
  return inlined ? "cte_inline" : "cte_materialize";
}

}  // namespace

size_t WithQuery::references() const { return count_sources(*cte.main, cte.name); }

size_t count_references(const sql::SelectStatement& select, std::string_view name) {
  return count_sources(select, name);
}

size_t count_references(const sql::SqlStatement& statement, std::string_view name) {
  return count_sources(statement, name);
}

WithPtr enter_with(const sql::Cte& cte, WithPtr earlier, QueryContext& context) {
  auto query = std::make_shared<const WithQuery>(cte, std::move(earlier));
  if (context.stage && context.use_paths) context.record_execution_stage(stage_of(*query));
  return query;
}

const WithQuery* find_with_query(const WithPtr& innermost, std::string_view name) {
  const WithQuery* query = innermost.get();
  while (query && !equals_ignoring_case(query->cte.name, name)) query = query->earlier.get();
  return query;
}

std::variant<StoredTable, TableNames::View> TableNames::find(const std::string& name) {
  auto known = std::ranges::find(known_, name, [](const auto& entry) -> const std::string& { return entry.first; });
  if (known != known_.end()) return known->second;

  TableRef table = context_.session.resolve(name);
  if (SnapshotPtr snapshot = context_.snapshot(table))
    return known_.emplace_back(name, StoredTable{std::move(table), std::move(snapshot)}).second;
  if (View view = find_view(*context_.session.current_database(), name))
    return known_.emplace_back(name, std::move(view)).second;
  throw table_does_not_exist(name);
}

std::shared_ptr<Answer> TableNames::answer_of(const sql::SelectStatement& subquery, const WithPtr& with) {
  return answers_.try_emplace({&subquery, with}, std::make_shared<Answer>()).first->second;
}

StoredTable TableNames::stored_table(const TableRef& table) const {
  SnapshotPtr snapshot = context_.snapshot(table);
  if (!snapshot) throw table_does_not_exist(table.name);
  return {table, std::move(snapshot)};
}

}  // namespace quorvane
