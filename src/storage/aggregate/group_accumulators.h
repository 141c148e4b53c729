// Dense accumulator arrays, indexed by slot, for one stripe of a table. One thread adds to them.
//
// The row count and all sums of a slot lie side by side and are updated in one loop, so that a row touches one cache
// line and the additions of a frequent slot overlap instead of waiting for each other. What is rare has arrays of its
// own, which are allocated at first use: NULL counts, extremes, and the carries of integer sums.
//
// Few slots have several copies each, which consecutive rows use in turn. Otherwise each addition would wait for the
// one before it to reach memory.
#pragma once

#include <span>
#include <vector>

#include "base/pool_vector.h"
#include "storage/aggregate/aggregate_spec.h"

namespace quorvane {

class GroupAccumulators {
 public:
  /// The specs must outlive it.
  GroupAccumulators(std::span<const AggregateSpec>, size_t slots);

  /// Adds a block of rows: the slot of each, and a block of values for each spec.
  void add(std::span<const uint32_t> slots, std::span<const ValueBlock> values);

  /// Calls visit(slot) for the slots that have rows, in the order of their first rows. A slot may come again later.
  void for_each_used_slot(auto visit) const {
    for (size_t i = 0; i < used_count_; ++i) visit(used_slots_[i] >> copy_bits_);
  }

  /// Merges what it has for a spec in each of the slots into the tally at the same position.
  void merge_into(size_t spec, std::span<const uint32_t> slots, std::span<Tally>) const;

 private:
  template <class T>
  struct Extremes {
    T min = kHighestOf<T>;
    T max = kLowestOf<T>;
  };

  struct PerSpec {
    size_t sum_cell = 0;  // Within a slot's cells; 0 if it has no sum.
    std::vector<int64_t> null_counts = {};
    std::vector<Extremes<int64_t>> integer_extremes = {};
    std::vector<Extremes<double>> float_extremes = {};
  };

  void add_to_copies(std::span<const uint32_t> slots, std::span<const ValueBlock>);
  template <bool CountsRows, size_t Floats, size_t Integers>
  void add_sums(std::span<const uint32_t> slots, std::span<const ValueBlock>, size_t first_float, size_t first_integer);
  template <class T>
  void add_extremes(std::vector<Extremes<T>>&, const uint32_t* slots, const ValueBlock&);
  void merge_copy(size_t spec, size_t slot, Tally&) const;
  [[gnu::noinline, gnu::cold]] void add_carry(const uint64_t* cell, int64_t value);

  std::span<const AggregateSpec> specs_;
  int copy_bits_;
  size_t slots_;  // From here on, each copy counts as a slot.
  std::vector<PerSpec> per_spec_;
  std::vector<size_t> float_sums_, integer_sums_;  // Positions of specs.
  size_t width_;
  PoolVector<uint64_t> cells_;    // For each slot: its rows, its float sums, its integer sums modulo 2^64.
  std::vector<int64_t> carries_;  // For each cell, the multiples of 2^64 that it lacks.
  PoolVector<uint32_t> used_slots_;
  size_t used_count_ = 0;
};

}  // namespace quorvane
