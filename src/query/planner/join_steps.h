// Turns the conditions of a join into what the hash join needs: keys, a test on pairs, and filters of its output.
#pragma once

#include <span>
#include <vector>

#include "query/binder/source_map.h"
#include "query/planner/predicate_pushdown.h"

namespace quorvane {

/// The join of one more source, the right side, to those joined so far.
struct JoinStep {
  JoinKind kind = JoinKind::inner;
  Slots left_keys = {}, right_keys = {};
  Conditions on_pairs = {};
  Slots left_tested = {}, right_tested = {};  // What `on_pairs` reads.
  /// Conditions that can't be tested while the join runs. An inner join filters its output by them; any other finds the
  /// pairs that pass them beforehand.
  Conditions apart = {};

  Slots slots_read() const;
};

/// Plans a join that is no inner one. Its right side is the source `right` of the map.
JoinStep plan_outer_step(const PlannedSource&, size_t right, const SourceMap&, SlotTable&);

/// Plans inner joins in this order, one step for each source but the first. Each condition reads several sources.
std::vector<JoinStep> plan_inner_steps(std::span<const size_t> order, const Conditions&, const SourceMap&, SlotTable&);

}  // namespace quorvane
