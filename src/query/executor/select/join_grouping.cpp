#include "query/executor/select/join_grouping.h"

#include <algorithm>

#include "query/planner/eager_aggregation.h"

namespace quorvane {

JoinGrouping::JoinGrouping(Execution& execution, const Grouping& grouping, const Slots& later, const SourceMap& map)
    : execution_(execution), slots_(execution.run_state().slots), map_(map), keys_(grouping.keys), determined_(keys_) {
  const Slots read = map.reach(later);
  for (const BoundAggregate& aggregate : grouping.aggregates) {
    if (!std::ranges::binary_search(read, aggregate.result)) continue;
    aggregates_.push_back(aggregate);
    results_.push_back(aggregate.result);
  }
  written_results_ = results_;
}

bool JoinGrouping::only_counts_rows() const {
  return keys_.empty() && aggregates_.size() == 1 && aggregates_.front().call.kind == AggregateKind::count_rows;
}

bool JoinGrouping::can_compute(const Relation& rows, Slot wanted) const {
  auto is_available = [&](Slot slot) { return rows.has(slot); };
  return std::ranges::all_of(slots_.reach({wanted}, is_available), [&](Slot slot) {
    return is_available(slot) || (slots_[slot].expression && !map_.source_of(slot));
  });
}

bool JoinGrouping::try_aggregating_early(Relation& side, const Slots& join_keys, double rows,
                                         const Slots& conditions_read, bool is_padded) {
  auto is_per_joined_row = [&](Slot slot) { return slots_[slot].expression && must_stay(*slots_[slot].expression); };
  if (has_aggregated_early_ || std::ranges::any_of(map_.reach(slots_read()), is_per_joined_row)) return false;
  const Slots carried =
      execution_.required_columns(side, slot_union(slot_union(keys_, dependent_keys_), conditions_read));
  if (slot_union(carried, {}) != slot_union(join_keys, {})) return false;
  auto split = split_aggregates(
      aggregates_, [&](Slot slot) { return can_compute(side, slot); }, is_padded, slots_);
  if (!split) return false;

  // The aggregates now see rows that have no match, too.
  execution_.context().speculation = Speculation::used;
  // The few rows that a filter leaves are hashed sooner than accumulators for all of the table's keys are cleared.
  if (const TableScan* scan = side.table_scan();
      scan && rows <= std::min<double>(kMorselRows, scan->snapshot->live_rows / 64))
    side.batch();
  const RoomForGroups room(execution_.run_state(), rows);
  execution_.group(side, slot_union(join_keys, {}), split->partial, split->results);
  aggregates_ = std::move(split->merged);
  results_ = std::move(split->results);
  return has_aggregated_early_ = true;
}

void JoinGrouping::note_unique_matches(const JoinStep& step, const Slots& right_columns) {
  auto is_determined = [&](Slot slot) { return std::ranges::count(determined_, slot) > 0; };
  // Whether a LEFT join pads a row may depend on more than its key.
  const bool key_decides = step.kind == JoinKind::inner || (step.on_pairs.empty() && step.apart.empty());
  const bool follows_from_left = key_decides && std::ranges::all_of(step.left_keys, is_determined);
  // A right key that is merely determined won't do: it may depend on the very columns that it would replace.
  auto is_key = [&](Slot slot) { return std::ranges::count(keys_, slot) > 0; };
  if (step.left_keys.empty() || (!follows_from_left && !std::ranges::all_of(step.right_keys, is_key))) return;
  for (Slot column : right_columns) {
    const bool is_needed = !follows_from_left && std::ranges::count(step.right_keys, column) > 0;
    if (!is_needed && std::erase(keys_, column) > 0) dependent_keys_.push_back(column);
    determined_.push_back(column);
  }
}

void JoinGrouping::finish(Relation& rows) {
  Slots computed = results_, written = written_results_;
  for (Slot key : dependent_keys_) {
    computed.push_back(aggregates_.emplace_back(bind_call({AggregateKind::first, key}, slots_)).result);
    written.push_back(key);
  }
  execution_.group(rows, keys_, aggregates_, computed);
  execution_.project(rows, slot_list(keys_, computed));
  rows.rename(slot_list(keys_, written));
}

Relation JoinGrouping::from_count(int64_t rows) const {
  const Value count = Value::int64(rows);
  return Relation(execution_.run_state(), written_results_, {literal_to_array({&count, 1})}, 1);
}

}  // namespace quorvane
