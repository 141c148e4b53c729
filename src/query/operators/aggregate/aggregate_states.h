// The aggregates that fold their values into a small state for each group: counts, sums, averages and
// extremes. States of the same group can be merged, so every batch may start its own.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "query/operators/aggregate/aggregate.h"

namespace quorvane {

/// Holds the states of one aggregate, in 2^n partitions. One thread works on a partition at a time.
/// All `values` are what `folded_input` has made of a column.
class AggregateStates {
 public:
  virtual ~AggregateStates() = default;

  /// Adds states that have seen nothing, up to this number.
  virtual void grow(size_t partition, size_t groups) = 0;

  /// Folds the value `first` + i into groups[i].
  virtual void update(size_t partition, std::span<const uint32_t> groups, const arrow::Array* values, size_t first) = 0;

  /// Folds all values into the first state. Doubles without NULLs are added in four partial sums.
  virtual void update_first(const arrow::Array* values, size_t rows) = 0;

  /// Folds the state sources[i] of `later`, which has one partition, into groups[i].
  virtual void merge(size_t partition, std::span<const uint32_t> groups, const AggregateStates& later,
                     const uint32_t* sources) = 0;

  /// Returns the results of groups whose ids have their partition in the low bits.
  virtual ArrayPtr finish(std::span<const uint32_t> ids) const = 0;

  /// Does what `aggregate_runs` promises, with states of its own.
  virtual ArrayPtr finish_runs(const arrow::Array* values, std::span<const uint32_t> run_ends,
                               bool cumulative) const = 0;
};

bool is_folded(AggregateKind);

/// Returns the column as the states read it; that is null if they need only the number of its rows.
ArrayPtr folded_input(const Aggregate&, const ArrayPtr& column);

std::unique_ptr<AggregateStates> make_states(const Aggregate&, const TypePtr& input, int partition_bits = 0);

}  // namespace quorvane
