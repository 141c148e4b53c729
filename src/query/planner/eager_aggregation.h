// Eager aggregation: one side of a join is grouped by its join key before the join, which then has a row for each key
// instead of all rows. The partial results are merged by the query's own grouping afterwards. That is right whether or
// not the other side's key is unique: a partial result is repeated just as its rows would have been.
#pragma once

#include <optional>
#include <vector>

#include "base/function_ref.h"
#include "query/binder/bound_select.h"

namespace quorvane {

struct SplitAggregates {
  std::vector<BoundAggregate> partial;  // Computed before the join.
  std::vector<BoundAggregate> merged;   // Computed after it.
  Slots results;                        // For each of the original aggregates, the slot that replaces its result.
};

/// Returns nothing unless all aggregates can be split. `is_early` tells whether the side has a slot, or can compute it.
/// If an outer join pads the side, `is_padded` is true.
std::optional<SplitAggregates> split_aggregates(const std::vector<BoundAggregate>&, FunctionRef<bool(Slot)> is_early,
                                                bool is_padded, SlotTable&);

/// Adds the slot for the result of an aggregate whose input is a slot.
BoundAggregate bind_call(const Aggregate&, SlotTable&);

}  // namespace quorvane
