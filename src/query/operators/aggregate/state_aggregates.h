// Carries the aggregates with fixed-size states (counts, sums, averages, extremes) through both levels of grouping.
#pragma once

#include <memory>
#include <vector>

#include "query/operators/aggregate/aggregate_states.h"
#include "query/operators/aggregate/partitioned_groups.h"

namespace quorvane {

class StateAggregates {
 public:
  /// What one batch contributes: partial states if it was pre-aggregated, else its values in the order of its keys.
  struct AggregateInputs {
    std::vector<std::unique_ptr<AggregateStates>> states;
    PoolVector<uint32_t> state_of_place;
    std::vector<ArrayPtr> values;
  };

  /// Returns the number under which `finish` knows the aggregate. Equal ones are computed once.
  size_t add(const Aggregate&, TypePtr input);

  /// Runs in the task that partitioned the keys, and may precede `start`.
  AggregateInputs pack(const arrow::RecordBatch&, const PartitionedKeys&) const;

  void start(int partition_bits);

  /// Makes sure that a partition has states for so many groups.
  void grow(size_t partition, size_t groups);

  /// Prefetches the values that `accumulate` is going to read.
  static void prefetch(const AggregateInputs&, const PartitionedGroups::PartitionSlice&);

  void accumulate(const AggregateInputs&, const PartitionedGroups::PartitionSlice&);

  ArrayPtr finish(size_t number, std::span<const GroupId> groups) const { return states_[number]->finish(groups); }

 private:
  AggregateInputs pack_states(std::span<const ArrayPtr> inputs, size_t rows, const PartitionedKeys&) const;

  std::vector<Aggregate> aggregates_;
  std::vector<TypePtr> input_types_;
  std::vector<std::unique_ptr<AggregateStates>> states_;
};

}  // namespace quorvane
