#include "query/executor/select/execution.h"

#include <arrow/array.h>

#include <algorithm>

#include "base/stack.h"
#include "query/executor/select/fast_paths/fast_paths.h"
#include "query/executor/select/subqueries.h"
#include "query/executor/select/text_searches.h"
#include "query/expressions/evaluate.h"
#include "query/expressions/functions/json_documents.h"
#include "query/expressions/logic.h"

namespace quorvane {
namespace {

/// Takes one slot, or several that are JSON members of one column.
Computation::Values evaluating(Slots slots, const SlotTable& table, CallContext& context) {
  return [slots = std::move(slots), &table, &context](const Scope& scope, const RowSelection& rows) {
    // Single calls do better on a dictionary: they parse each entry once, not each row.
    ArrayPtr documents = slots.size() > 1 ? scope.values(table[slots.front()].inputs.front(), rows) : nullptr;
    if (documents && documents->type_id() != arrow::Type::DICTIONARY) {
      std::vector<JsonMember> members;
      for (Slot slot : slots) members.push_back(*table[slot].json_member);
      return find_json_members(*documents, members, context);
    }
    std::vector<ArrayPtr> values;
    for (Slot slot : slots) values.push_back(evaluate(*table[slot].expression, scope, rows, context));
    return values;
  };
}

}  // namespace

BatchPtr run_bound_query(BoundQuery& query, const Slots& slots, ExecutorContext& context, ArrowSchemaPtr schema) {
  const auto execution = std::make_unique<Execution>(query.slots, context);
  Relation rows = execution->open(*query.select, slots);
  execution->project(rows, slots);
  return rows.batch(std::move(schema));
}

Relation Execution::open(const BoundSelect& select, const Slots& wanted) {
  check_stack_room();
  run_text_searches(select, context_);
  if (std::optional<Relation> rows = try_fast_paths(select, wanted, *this)) return std::move(*rows);
  Relation rows = generic_pipeline(select, wanted);
  context_.record_execution_stage(kGenericStage);
  return rows;
}

void Execution::project(Relation& rows, const Slots& slots) {
  if (!rows.has_all(slots)) compute_slots(rows, slots, {});
  rows.keep(slots);
}

void Execution::compute_slots(Relation& rows, const Slots& now, const Slots& later) {
  auto is_available = [&](Slot slot) { return rows.has(slot); };
  Slots missing = run_.slots.reach(now, is_available);
  std::erase_if(missing, is_available);

  Slots all = slot_union(now, later);
  rows.keep(required_columns(rows, all));
  if (missing.empty()) return;
  rows.extend(computations_of(std::move(missing), rows));
  rows.keep(required_columns(rows, std::move(all)));
}

std::vector<Computation> Execution::computations_of(Slots slots, Relation& rows) {
  const SlotTable& table = run_.slots;
  std::vector<Computation> computations;
  for (auto next = slots.begin(); next != slots.end();) {
    const SlotDefinition& definition = table[*next];
    auto same_documents = [&](Slot slot) { return table[slot].json_member && table[slot].inputs == definition.inputs; };
    auto end = definition.json_member ? std::stable_partition(next, slots.end(), same_documents) : next + 1;
    if (!definition.subquery)
      computations.push_back(
          {{next, end}, evaluating({next, end}, table, run_.context), definition.expression->needs_all_rows()});
    else
      computations.push_back(correlated_subquery(*next, rows, *this));
    next += computations.back().slots.size();
  }
  return computations;
}

void Execution::filter(Relation& rows, const Conditions& conditions, const Slots& later) {
  Conditions rest = rows.push_down(conditions);

  auto is_ready = [&](const BoundPtr& condition) {
    return !condition->needs_all_rows() && rows.has_all(columns_read(*condition));
  };
  // Column predicates always come first, so that no result depends on whether a scan could evaluate them.
  if (rest.size() > 1)
    std::ranges::stable_partition(rest, [&](const BoundPtr& test) { return is_ready(test) && test->as_filter(); });

  // The inputs of a condition are computed only for the rows that passed the conditions before it.
  for (auto next = rest.begin(); next != rest.end();) {
    compute_slots(rows, columns_read(**next), slot_union(later, slots_read({next, rest.end()})));
    auto end = std::find_if_not(next + 1, rest.end(), is_ready);
    rows.filter(make_and({next, end}), required_columns(rows, slot_union(later, slots_read({end, rest.end()}))));
    next = end;
  }
}

Slots Execution::required_columns(const Relation& rows, Slots later) const {
  Slots reached = run_.slots.reach(std::move(later), [&](Slot slot) { return rows.has(slot); });
  Slots kept = rows.slots();
  std::erase_if(kept, [&](Slot slot) { return !std::ranges::binary_search(reached, slot); });
  return kept;
}

/// Returns those of the candidates that the later slots are, or are computed from.
Slots Execution::required_slots(const Slots& candidates, const Slots& later) const {
  Slots sorted = slot_union(candidates, {});
  auto is_candidate = [&](Slot slot) { return std::ranges::binary_search(sorted, slot); };
  Slots found = run_.slots.reach(later, is_candidate);
  std::erase_if(found, std::not_fn(is_candidate));
  return found;
}

}  // namespace quorvane
