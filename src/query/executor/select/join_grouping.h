// The GROUP BY above a join, as far as the join can take work off it: by aggregating one side before it is joined, by
// counting matches instead of making pairs, and by finding the group keys that depend on others.
#pragma once

#include <vector>

#include "query/executor/select/execution.h"
#include "query/planner/join_steps.h"

namespace quorvane {

class JoinGrouping {
 public:
  /// `later` are the slots that are read after grouping.
  JoinGrouping(Execution&, const Grouping&, const Slots& later, const SourceMap&);

  /// Returns the slots that the joins must provide for, as of now.
  Slots slots_read() const { return slot_union(slot_union(keys_, dependent_keys_), results_); }

  bool only_counts_rows() const;
  bool has_aggregated_early() const { return has_aggregated_early_; }

  /// Groups one side of a join, which has about so many `rows`, by its `join_keys`, and returns true. That takes
  /// aggregates that read this side alone, and no other use for its columns: neither in group keys nor in
  /// `conditions_read`.
  bool try_aggregating_early(Relation& side, const Slots& join_keys, double rows, const Slots& conditions_read,
                             bool is_padded);

  /// Notes that no row has had more than one match in this step, whose right side has these columns.
  void note_unique_matches(const JoinStep&, const Slots& right_columns);

  /// Turns the joined rows into the groups.
  void finish(Relation&);

  /// Returns the one group of a query that only counts rows.
  Relation from_count(int64_t rows) const;

 private:
  bool can_compute(const Relation&, Slot) const;

  Execution& execution_;
  SlotTable& slots_;
  const SourceMap& map_;
  Slots keys_;
  Slots dependent_keys_;  // They have one value in each group of `keys_`.
  Slots determined_;      // All slots that do.
  std::vector<BoundAggregate> aggregates_;
  Slots written_results_;  // The slots under which the query reads its aggregates.
  Slots results_;          // The slots that have their values.
  bool has_aggregated_early_ = false;
};

}  // namespace quorvane
