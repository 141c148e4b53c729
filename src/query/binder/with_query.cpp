#include "query/binder/with_query.h"

#include "base/strings.h"
#include "query/ast/walk.h"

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
  bool inlined = references == 1 && cte.column_aliases.empty() &&
                 (cte.body->is<sql::SelectStatement>() || cte.body->is<sql::UnionStatement>());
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

WithPtr enter_with(const sql::Cte& cte, WithPtr earlier, ExecutorContext& context) {
  auto query = std::make_shared<const WithQuery>(cte, std::move(earlier));
  if (context.stage.is_recorded && context.use_fast_paths) context.record_execution_stage(stage_of(*query));
  return query;
}

const WithQuery* find_with_query(const WithPtr& innermost, std::string_view name) {
  const WithQuery* query = innermost.get();
  while (query && !equals_ignoring_case(query->cte.name, name)) query = query->earlier.get();
  return query;
}

}  // namespace quorvane
