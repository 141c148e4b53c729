// The aggregates that accumulate their values in a small state for each group: counts, sums, averages and extremes.
// States of the same group can be merged, which lets every batch pre-aggregate on its own.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "query/operators/aggregate/aggregate.h"

namespace quorvane {

struct Tally;

/// The states of one aggregate, in 2^n partitions. One thread works on a partition at a time.
/// All `values` parameters take what `state_input` returns.
class AggregateStates {
 public:
  virtual ~AggregateStates() = default;

  /// Appends empty states until the partition has this many.
  virtual void grow(size_t partition, size_t groups) = 0;

  /// Adds the value `first` + i to the state groups[i].
  virtual void update(size_t partition, std::span<const uint32_t> groups, const arrow::Array* values, size_t first) = 0;

  /// Adds all values to the first state. Doubles without NULLs are added in four partial sums.
  virtual void update_first(const arrow::Array* values, size_t rows) = 0;

  /// Merges the state sources[i] of `later`, which has one partition, into the state groups[i].
  virtual void merge(size_t partition, std::span<const uint32_t> groups, const AggregateStates& later,
                     const uint32_t* sources) = 0;

  /// Returns the results of groups whose ids have their partition in the low bits.
  virtual ArrayPtr finish(std::span<const uint32_t> ids) const = 0;

  /// Returns the result for each tally, of an aggregate that follows from one. It leaves the states untouched.
  virtual ArrayPtr finish_tallies(std::span<const Tally>) const = 0;

  /// Implements `aggregate_partitions`. It leaves this object's states untouched.
  virtual ArrayPtr finish_partitions(const arrow::Array* values, std::span<const uint32_t> partition_ends,
                                     bool cumulative) const = 0;
};

/// Returns the column as the states read it, or null if they only need its row count.
ArrayPtr state_input(const Aggregate&, const ArrayPtr& column);

std::unique_ptr<AggregateStates> make_states(const Aggregate&, const TypePtr& input, int partition_bits = 0);

// The table of aggregates names these.
std::unique_ptr<AggregateStates> count_states(const StatesRequest&);
std::unique_ptr<AggregateStates> sum_states(const StatesRequest&);
std::unique_ptr<AggregateStates> average_states(const StatesRequest&);
std::unique_ptr<AggregateStates> minimum_states(const StatesRequest&);
std::unique_ptr<AggregateStates> maximum_states(const StatesRequest&);

}  // namespace quorvane
