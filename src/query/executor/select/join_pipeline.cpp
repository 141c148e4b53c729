#include "query/executor/select/join_pipeline.h"

#include <arrow/record_batch.h>

#include <algorithm>
#include <numeric>

#include "base/numbers.h"
#include "query/executor/select/join_step.h"
#include "query/operators/cardinality.h"
#include "query/operators/work_sizes.h"
#include "query/planner/selectivity.h"
#include "storage/statistics/statistics.h"

namespace quorvane {
namespace {

/// Aggregating a side before the join pays if it has this many rows for each key.
constexpr double kRowsPerEarlyGroup = 4;

/// Beyond this many groups, aggregating the probe side misses the cache more often than probing does.
constexpr double kMostEarlyGroups = 1 << 18;

/// Tells exactly whether the right side has more than twice the rows. Of the larger side it reads only what that takes.
bool right_is_much_larger(JoinInput& left, JoinInput& right) {
  if (right.size > 2 * left.size) return right.rows.has_more_rows_than(2 * left.rows.count_rows());
  const uint64_t right_rows = right.rows.count_rows();
  return right_rows > 0 && !left.rows.has_more_rows_than(divide_up(right_rows, 2) - 1);
}

/// An aggregate is taken to depend on the order of its rows unless it is known not to.
bool depends_on_order(const BoundAggregate& aggregate) {
  using enum AggregateKind;
  const AggregateKind kind = aggregate.call.kind;
  return !definition_of(kind).follows_from_tally && kind != count_distinct && kind != percentile;
}

Slots slots_of_view(const BoundSource& source) {
  Slots slots;
  if (auto* explode = std::get_if<Explode>(&source.rows)) slots.push_back(explode->text);
  if (auto* stack = std::get_if<Stack>(&source.rows))
    for (const Slots& row : stack->rows) slots.insert(slots.end(), row.begin(), row.end());
  return slots;
}

}  // namespace

JoinPipeline::JoinPipeline(Execution& execution, const BoundSelect& select)
    : execution_(execution),
      run_(execution.run_state()),
      select_(select),
      map_(select.sources, run_.slots),
      plan_(push_where_to_sources(select, map_, run_.slots, execution.context())) {}

Relation JoinPipeline::join(Slots later) {
  later_ = std::move(later);
  open_inputs();
  return join_inputs();
}

Relation JoinPipeline::join_and_group(const Slots& later, bool prefers_early_aggregation) {
  grouping_.emplace(execution_, *select_.grouping, later, map_);
  prefers_early_aggregation_ = prefers_early_aggregation;
  open_inputs();
  Relation rows = join_inputs();
  if (!counted_by_keys_) grouping_->finish(rows);
  return rows;
}

/// Returns the slots that are read by the conditions and lateral views of the groups from `first` on.
Slots JoinPipeline::read_by_groups(size_t first) const {
  Conditions conditions;
  Slots slots;
  for (const JoinGroup& group : std::span(plan_.groups).subspan(first)) {
    const PlannedSource& head = plan_.sources[group.head];
    for (const Conditions* list : {&head.on, &head.on_last, &group.conditions, &group.last})
      conditions.insert(conditions.end(), list->begin(), list->end());
    std::ranges::copy(slots_of_view(select_.sources[group.head]), std::back_inserter(slots));
  }
  return slot_union(std::move(slots), slots_read(conditions));
}

std::vector<Slots> JoinPipeline::columns_read_of_sources() const {
  std::vector<Slots> columns(select_.sources.size());
  Slots read = slot_union(read_by_result(), read_by_groups(0));
  for (const PlannedSource& source : plan_.sources)
    std::ranges::copy(slots_read(source.subquery_filters), std::back_inserter(read));
  for (Slot slot : map_.reach(std::move(read)))
    if (const auto source = map_.source_of(slot)) columns[*source].push_back(slot);
  return columns;
}

void JoinPipeline::add_input(Relation&& rows, Slots columns, bool is_lateral) {
  // Computing a column would end a scan, and with it the chance of key filters.
  execution_.compute_slots(rows, rows.table_scan() || is_lateral ? Slots{} : columns, columns);
  const double size = rows.estimate_rows();
  inputs_.push_back({std::move(rows), std::move(columns), size});
}

void JoinPipeline::open_inputs() {
  std::vector<Slots> columns = columns_read_of_sources();
  for (size_t i = 0; i < select_.sources.size(); ++i) {
    const BoundSource& source = select_.sources[i];
    Relation rows = source.is_lateral() ? Relation(run_, {}, {}, 0)
                                        : execution_.open_source(source, plan_.sources[i].filters, columns[i], true);
    add_input(std::move(rows), std::move(columns[i]), source.is_lateral());
  }
}

/// The largest source runs its subqueries after its joins, which may leave few rows. The others get smaller by them.
void JoinPipeline::apply_subquery_filters() {
  const JoinInput* largest = &*std::ranges::max_element(inputs_, {}, &JoinInput::size);
  for (JoinGroup& group : plan_.groups) {
    for (size_t source = group.head; source < group.end; ++source) {
      const Conditions& filters = plan_.sources[source].subquery_filters;
      JoinInput& input = inputs_[source];
      if (&input == largest) {
        group.last.insert(group.last.begin(), filters.begin(), filters.end());
      } else if (!filters.empty()) {
        execution_.filter(input.rows, filters, input.columns);
        execution_.compute_slots(input.rows, input.columns, {});
        input.size = input.rows.estimate_rows();
      }
    }
  }
}

/// Under LEFT joins alone every row of the first source gives at least one, so a LIMIT needs no more of them.
void JoinPipeline::apply_limit() {
  const uint64_t end = saturating_add(select_.offset, select_.limit);
  if (end > kMorselRows || select_.grouping || !select_.windows.empty() || !select_.distinct.empty() ||
      !select_.distinct_on.empty() || !select_.order.empty())
    return;
  auto keeps_every_row = [&](const JoinGroup& group) {
    return group.end == group.head + 1 && (group.head == 0 || plan_.sources[group.head].kind == JoinKind::left) &&
           group.conditions.empty() && group.last.empty();
  };
  auto needs_all_rows = [&](Slot slot) {
    return run_.slots[slot].expression && run_.slots[slot].expression->needs_all_rows();
  };
  auto tests_all_pairs = [](const PlannedSource& source) { return !source.on_last.empty(); };
  if (!std::ranges::all_of(plan_.groups, keeps_every_row) || std::ranges::any_of(map_.reach(later_), needs_all_rows) ||
      std::ranges::any_of(plan_.sources, tests_all_pairs))
    return;
  inputs_.front().rows.slice(0, end);
  inputs_.front().size = inputs_.front().rows.estimate_rows();
}

Relation JoinPipeline::join_inputs() {
  apply_subquery_filters();
  apply_limit();
  if (inputs_.size() == 2 && plan_.groups.size() == 1 &&
      !join_graph(2, plan_.groups[0].conditions, map_)[1].edges.empty())
    second_source_probes_ = probes_right_as_written(inputs_[0], inputs_[1], 1);
  push_key_filters(inputs_, plan_.key_flows, map_, run_);

  JoinInput joined = take_input(0);
  for (size_t i = 0; i < plan_.groups.size(); ++i) {
    const JoinGroup& group = plan_.groups[i];
    const Slots read_after = read_by_groups(i + 1), read_by_last = slot_union(read_after, slots_read(group.last));
    if (i > 0) join_head(joined, group, slot_union(read_by_last, slots_read(group.conditions)));
    join_members(joined, group, read_by_last);
    execution_.filter(joined.rows, group.last, slot_union(read_after, read_by_result()));
  }
  return std::move(joined.rows);
}

JoinInput JoinPipeline::take_input(size_t source) {
  JoinInput input{std::move(inputs_[source].rows), inputs_[source].columns, inputs_[source].size};
  // An outer join may pad what a derived table computes, so that can't wait until it is read.
  execution_.compute_slots(input.rows, input.columns, {});
  return input;
}

void JoinPipeline::join_head(JoinInput& left, const JoinGroup& group, const Slots& conditions_read) {
  const BoundSource& source = select_.sources[group.head];
  if (source.is_lateral()) {
    const Slots later = slot_union(conditions_read, read_by_result());
    execution_.compute_slots(left.rows, slots_of_view(source), later);
    return execution_.add_lateral_view(left.rows, source, later);
  }
  JoinInput right = take_input(group.head);
  const SourceMap sides(std::array{left.rows.slots(), right.rows.slots()}, run_.slots);
  const JoinStep step = plan_outer_step(plan_.sources[group.head], 1, sides, run_.slots);
  const bool is_final = group.head + 1 == inputs_.size() && group.conditions.empty() && group.last.empty();
  run_step(left, std::move(right), step, {conditions_read, step.kind == JoinKind::right, is_final});
}

void JoinPipeline::join_members(JoinInput& joined, const JoinGroup& group, const Slots& conditions_read) {
  if (group.end == group.head + 1)
    return execution_.filter(joined.rows, group.conditions, slot_union(conditions_read, read_by_result()));

  if (group.head > 0) joined.size = joined.rows.estimate_rows();
  std::vector<JoinInput> members;
  members.push_back(std::move(joined));
  for (size_t source = group.head + 1; source < group.end; ++source) members.push_back(take_input(source));
  std::vector<Slots> columns;
  for (const JoinInput& member : members) columns.push_back(member.rows.slots());
  const SourceMap map(columns, run_.slots);

  // Conditions on the first member alone are those that had to wait for an outer join.
  Conditions own, shared;
  for (const BoundPtr& condition : group.conditions)
    (map.sources_read(*condition).size() < 2 ? own : shared).push_back(condition);
  execution_.filter(members[0].rows, own, columns[0]);

  std::vector<JoinNode> nodes = join_graph(members.size(), shared, map);
  for (size_t i = 0; i < members.size(); ++i) nodes[i].rows = members[i].size;
  const bool is_as_written = inputs_.size() == 2 || is_fine_as_written(nodes, work_sizes().unplanned_rows);
  std::vector<size_t> order(members.size());
  std::iota(order.begin(), order.end(), 0);
  if (!is_as_written) order = choose_order(members, nodes);
  const std::vector<JoinStep> steps = plan_inner_steps(order, shared, map, run_.slots);

  std::vector<StepContext> contexts(steps.size());
  contexts.back() = {.conditions_read = conditions_read, .is_final = group.end == inputs_.size() && group.last.empty()};
  for (size_t i = steps.size(); --i > 0;)
    contexts[i - 1].conditions_read = slot_union(steps[i].slots_read(), contexts[i].conditions_read);

  joined = std::move(members[order[0]]);
  for (size_t i = 0; i < steps.size(); ++i) {
    JoinInput& right = members[order[i + 1]];
    if (is_as_written && !steps[i].left_keys.empty())
      contexts[i].probes_right =
          second_source_probes_ ? *second_source_probes_ : probes_right_as_written(joined, right, group.head + i + 1);
    run_step(joined, std::move(right), steps[i], contexts[i]);
  }
}

std::vector<size_t> JoinPipeline::choose_order(std::vector<JoinInput>& members, std::vector<JoinNode>& nodes) {
  const size_t largest = std::ranges::max_element(members, {}, &JoinInput::size) - members.begin();
  for (size_t i = 0; i < members.size() && members.size() > 2; ++i) {
    if (i == largest) continue;
    const BatchPtr rows = members[i].rows.hold_for_join();
    nodes[i].rows = members[i].size = rows->num_rows();
    for (JoinEdge& edge : nodes[i].edges) {
      const auto key = edge.key->column();
      if (!key || !members[i].rows.has(*key) || rows->num_rows() < 2) continue;
      const auto known = nodes[i].rows > work_sizes().unplanned_rows ? analyzed_distinct(*key) : std::nullopt;
      edge.selectivity = 1 / (known ? std::min(*known, nodes[i].rows)
                                    : estimate_distinct(rows->column(members[i].rows.position(*key)), run_.context));
    }
  }
  return order_join_clauses(nodes, largest);
}

/// Chooses the probe side of an inner join with keys so that its rows come in the order that its text promises.
bool JoinPipeline::probes_right_as_written(JoinInput& left, JoinInput& right, size_t source) const {
  const BoundJoin& written = select_.sources[source].join;
  const bool order_shows = !select_.grouping || std::ranges::any_of(select_.grouping->aggregates, depends_on_order);
  if (order_shows && (written.keeps_left_order || written.kind != JoinKind::inner))
    return written.kind == JoinKind::right;
  return right_is_much_larger(left, right);
}

void JoinPipeline::run_step(JoinInput& left, JoinInput right, const JoinStep& step, const StepContext& context) {
  const bool is_inner_or_left = step.kind == JoinKind::inner || step.kind == JoinKind::left;
  const bool only_counts = grouping_ && grouping_->only_counts_rows() && context.is_final && step.on_pairs.empty() &&
                           step.apart.empty() && (is_inner_or_left || step.kind == JoinKind::right);
  if (only_counts) {
    left.rows = grouping_->from_count(
        count_joined_rows(std::move(left.rows), std::move(right.rows), step, {context.probes_right}, execution_));
    counted_by_keys_ = step.left_keys.size();
    return;
  }
  if (grouping_) aggregate_early(left, right, step, slot_union(context.conditions_read, step.slots_read()));

  const double probe_rows = context.probes_right ? right.size : left.size;
  const bool matches_are_unique =
      join_relations(left.rows, std::move(right.rows), step, {context.probes_right, probe_rows},
                     slot_union(context.conditions_read, read_by_result()), execution_);
  if (grouping_ && matches_are_unique && is_inner_or_left && !context.probes_right)
    grouping_->note_unique_matches(step, right.columns);
  left.size = step.left_keys.empty() ? left.size * right.size : probe_rows;
}

void JoinPipeline::aggregate_early(JoinInput& left, JoinInput& right, const JoinStep& step,
                                   const Slots& conditions_read) {
  auto tests_each_row = [](const Conditions& conditions) {
    return std::ranges::any_of(conditions, [](const BoundPtr& condition) { return must_stay(*condition); });
  };
  auto forbids = [&](const BoundSource& source) { return tests_each_row(source.join.on) || source.is_lateral(); };
  if (step.left_keys.empty() || execution_.context().speculation == Speculation::forbidden ||
      std::ranges::any_of(plan_.sources, pads_left_side, &PlannedSource::kind))
    return;

  auto try_side = [&](JoinInput& side, const Slots& key, bool is_padded, bool is_preferred, double most_groups) {
    const double groups = std::min(most_distinct(key), side.size);
    const bool pays = groups * kRowsPerEarlyGroup <= side.size && groups <= most_groups;
    if (!pays && !(is_preferred && groups <= most_groups)) return false;
    if (tests_each_row(select_.where) || std::ranges::any_of(select_.sources, forbids)) return false;
    execution_.compute_slots(side.rows, key, slot_union(conditions_read, read_by_result()));
    if (!grouping_->try_aggregating_early(side.rows, key, side.size, conditions_read, is_padded)) return false;
    side.size = groups;
    return true;
  };
  if (try_side(left, step.left_keys, false, prefers_early_aggregation_, kMostEarlyGroups)) return;
  if (step.kind == JoinKind::inner || step.kind == JoinKind::left)
    try_side(right, step.right_keys, step.kind == JoinKind::left, false, HUGE_VAL);
}

/// Returns about how many distinct values a key has at most.
double JoinPipeline::most_distinct(const Slots& key) const {
  double combinations = 1;
  for (Slot slot : key) {
    const auto source = map_.source_of(slot);
    if (!source) return HUGE_VAL;
    const JoinInput& input = inputs_[*source];
    double values = input.size;
    if (const auto filtered = input.distinct_keys.find(slot); filtered != input.distinct_keys.end())
      values = std::min(values, filtered->second);
    const BoundSource& bound = select_.sources[*source];
    if (auto* table = std::get_if<StoredTable>(&bound.rows))
      values = std::min(values, span_of_column(*table->snapshot, slot - bound.columns.front() + kIdColumn));
    combinations *= values;
  }
  return combinations;
}

std::optional<double> JoinPipeline::analyzed_distinct(Slot slot) const {
  const auto source = map_.source_of(slot);
  auto* stored = source ? std::get_if<StoredTable>(&select_.sources[*source].rows) : nullptr;
  const int column = stored ? slot - select_.sources[*source].columns.front() + kIdColumn : kIdColumn;
  if (column == kIdColumn) return std::nullopt;
  return distinct_count(load_table_stats(*stored->table.table()).get(), stored->snapshot->schema->columns[column].name);
}

}  // namespace quorvane
