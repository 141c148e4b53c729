// FROM and WHERE of a SELECT with several sources. Planning and running take turns, so that each choice is made with
// the sizes that the steps before it have found:
//
//   1. The sources are opened, each with its own filters, and their sizes are estimated.
//   2. Key filters reduce them by each other.
//   3. Each group of inner joins is ordered. Its largest member streams through the others, which are held.
//
// A join of two sources has a defined order of rows: that of its left side, except in a RIGHT join and in an INNER JOIN
// … ON with keys whose right side has more than twice the rows. The sizes before key filters decide that.
#pragma once

#include <optional>
#include <vector>

#include "query/executor/select/join_grouping.h"
#include "query/executor/select/key_filters.h"
#include "query/planner/join_order.h"

namespace quorvane {

/// It runs once. Joins nest as deeply as queries do, so callers put it on the heap.
class JoinPipeline {
 public:
  JoinPipeline(Execution&, const BoundSelect&);

  /// Returns the joined rows, from which the `later` slots can be computed.
  Relation join(Slots later);

  /// Runs GROUP BY as well, and returns the groups. With `prefers_early_aggregation`, a first source that can be
  /// aggregated before the join is, unless that is known to be much slower.
  Relation join_and_group(const Slots& later, bool prefers_early_aggregation);

  // These tell how the join has run.

  /// Returns the number of key columns if the rows were counted without making pairs.
  std::optional<size_t> counted_by_keys() const { return counted_by_keys_; }
  bool has_aggregated_early() const { return grouping_ && grouping_->has_aggregated_early(); }

 private:
  struct StepContext {
    Slots conditions_read;  // By the conditions that are tested after the step.
    bool probes_right = false;
    bool is_final = false;  // Nothing follows it, not even a filter.
  };

  Slots read_by_result() const { return grouping_ ? grouping_->slots_read() : later_; }
  Slots read_by_groups(size_t first) const;

  // Nested queries recurse through `open_inputs`. What it doesn't need meanwhile is not inlined, to save stack.
  void open_inputs();
  [[gnu::noinline]] std::vector<Slots> columns_read_of_sources() const;
  [[gnu::noinline]] void add_input(Relation&&, Slots columns, bool is_lateral);
  [[gnu::noinline]] void apply_subquery_filters();
  void apply_limit();
  [[gnu::noinline]] Relation join_inputs();

  JoinInput take_input(size_t source);
  void join_head(JoinInput& left, const JoinGroup&, const Slots& conditions_read);
  void join_members(JoinInput& first, const JoinGroup&, const Slots& conditions_read);
  std::vector<size_t> choose_order(std::vector<JoinInput>& members, std::vector<JoinNode>&);
  bool probes_right_as_written(JoinInput& left, JoinInput& right, size_t source) const;

  void run_step(JoinInput& left, JoinInput right, const JoinStep&, const StepContext&);
  void aggregate_early(JoinInput& left, JoinInput& right, const JoinStep&, const Slots& conditions_read);
  double most_distinct(const Slots& key) const;
  std::optional<double> analyzed_distinct(Slot) const;

  Execution& execution_;
  RunState& run_;
  const BoundSelect& select_;
  const SourceMap map_;
  JoinPlan plan_;
  Slots later_;
  std::optional<JoinGrouping> grouping_;
  bool prefers_early_aggregation_ = false;
  std::vector<JoinInput> inputs_;  // One for each source. Its rows are gone once it is joined.
  std::optional<bool> second_source_probes_;
  std::optional<size_t> counted_by_keys_;
};

}  // namespace quorvane
