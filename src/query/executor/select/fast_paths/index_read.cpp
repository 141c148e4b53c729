#include "query/executor/select/fast_paths/index_read.h"

#include <arrow/array.h>

#include <algorithm>

#include "query/expressions/comparison.h"
#include "query/expressions/evaluate.h"
#include "query/planner/access_plan.h"
#include "query/planner/selectivity.h"
#include "storage/index/index_candidates.h"
#include "storage/index/index_manager.h"

namespace quorvane {
namespace {

bool statistics_expect_many_rows(const sql::SelectStatement& statement, const TableStats* stats) {
  if (!stats || stats->row_count == 0) return false;
  return index_read_cost(estimate_selectivity(*statement.where_clause, *stats) * stats->row_count) >= stats->row_count;
}

/// Returns the constant that a condition says the column equals, bit for bit.
BoundPtr known_value(Slot column, const Conditions& conditions) {
  for (const BoundPtr& test : conditions) {
    if (!is_equality(*test)) continue;
    const BoundPtr &left = test->operands()[0], &right = test->operands()[1];
    if (left->column() == column && right->constant() && left->kind() != Kind::floating &&
        left->type()->Equals(right->type()))
      return right;
  }
  return nullptr;
}

/// If the query reads only `_id` and columns whose values it has looked up, answers without reading those columns.
void index_covering_answer(Relation& rows, const BoundSelect& query, CallContext& context) {
  const Slot id = query.sources.front().columns.front();
  std::vector<Computation> constants;
  for (Slot column : rows.slots()) {
    if (column == id) continue;
    const BoundPtr value = known_value(column, query.where);
    if (!value) return;
    constants.push_back({{column}, [value, &context](const Scope& scope, const RowSelection& all) {
                           return std::vector{evaluate(*value, scope, all, context)};
                         }});
  }
  rows.keep(rows.has(id) ? Slots{id} : Slots{});
  rows.batch();
  rows.extend(std::move(constants));
}

}  // namespace

bool follows_access_plan(const SelectCall& call) { return call.query.has_access_plan() && only_table(call.query); }

std::optional<Relation> index_accelerated_read(const SelectCall& call) {
  const BoundSelect& query = call.query;
  const auto& [name, snapshot] = std::get<StoredTable>(query.sources.front().rows);
  const TablePtr table = name.table();
  IndexDefinitions indexes = IndexManager(*table).readable_definitions(*snapshot->schema);
  if (indexes.empty()) return std::nullopt;
  const PlanInputs inputs = collect_plan_inputs(*query.statement, *table, *snapshot, std::move(indexes));
  if (plan_table_access(*query.statement, inputs).chosen.route.kind != QueryRoute::Kind::index_lookup)
    return std::nullopt;

  Execution& execution = call.execution;
  execution.begin(query);
  Relation rows(execution.run_state(), query.sources.front().columns, snapshot);
  const Conditions rest = rows.push_down(query.where);
  if (statistics_expect_many_rows(*query.statement, inputs.stats.get()) ||
      !rows.table_scan()->start_from_indexes(*table, inputs.indexes, execution.context())) {
    execution.context().note_index_route_fallback();
    return std::nullopt;
  }
  const Slots later = SlotsRead(query, call.wanted).after_sources;
  execution.filter(rows, rest, later);
  if (rest.empty() && query.limit == kNoLimit) {
    rows.keep(execution.required_columns(rows, later));
    index_covering_answer(rows, query, execution.context());
  }
  return execution.finish_sources(query, std::move(rows), call.wanted);
}

}  // namespace quorvane
