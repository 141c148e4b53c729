// The second level of grouping: keys are radix-partitioned by their hashes, and each partition has a GroupTable small
// enough for a core's cache. Batches come in rounds, and each round takes two parallel steps:
//
//   1. Each batch becomes PartitionedKeys: its entries, sorted by partition.
//   2. Each partition adds its slice of every batch, in the order of the batches.
//
// After that a batch knows the groups of its entries, and which entries started a group. So values are accumulated in
// row order and groups are found in the order of their first rows, whatever the hashes, rounds and workers.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "base/call_context.h"
#include "base/function_ref.h"
#include "query/operators/aggregate/batch_groups.h"
#include "query/operators/aggregate/group_table.h"
#include "query/operators/aggregate/ranged_keys.h"

namespace quorvane {

/// A group's partition, in the low bits, and its number there. Ids have gaps, and differ from process to process.
using GroupId = uint32_t;

/// The keys of one batch, sorted by partition. Its entries are the groups of the pre-aggregated batch or, where
/// pre-aggregation didn't pay, its rows. An entry's place is its position in the sorted order.
class PartitionedKeys {
 public:
  /// Needs at least one row.
  PartitionedKeys(const KeyLayout&, std::span<const ArrayPtr> key_columns, size_t rows);

  size_t size() const { return places_.size(); }
  uint32_t row_of(uint32_t entry) const { return local ? local->first_rows[entry] : entry; }
  uint32_t place_of(uint32_t entry) const { return places_[entry]; }

  /// Returns the cell of a column of the batch for each entry.
  ArrayPtr by_entry(const ArrayPtr& column) const;

  /// Returns the cell for each place. The entries must be the rows.
  ArrayPtr by_place(const ArrayPtr& column) const;

  /// Moves the keys out.
  RangedKeys keys() && { return std::move(keys_); }

  // These are valid after PartitionedGroups::add.
  GroupId group_of(uint32_t entry) const { return groups_[places_[entry]]; }
  void groups_of_rows(std::span<GroupId>) const;
  PoolVector<uint32_t> new_entries() const;
  PoolVector<uint32_t> new_rows() const;

  std::optional<BatchGroups> local;

 private:
  friend class PartitionedGroups;

  void prefetch_slice(size_t partition, int partition_bits) const;

  PoolVector<uint32_t> places_;

  // These have an element for each place.
  RangedKeys keys_;
  PoolVector<GroupId> groups_;
  PoolVector<uint8_t> is_new_;
};

uint64_t entry_count(std::span<const PartitionedKeys>);

class PartitionedGroups {
 public:
  /// The entries of one batch that belong to one partition.
  struct PartitionSlice {
    size_t batch;
    size_t partition;
    size_t first_place;
    std::span<uint32_t> groups;  // Group numbers within the partition.
  };

  /// Chooses the number of partitions from `expected_entries`. The layout must outlive this object.
  PartitionedGroups(const KeyLayout&, uint64_t expected_entries);

  int partition_bits() const { return partition_bits_; }
  size_t size_of(size_t partition) const { return tables_[partition]->size(); }

  /// Returns a number above all ids given so far.
  size_t id_limit() const;

  /// Runs step 2. `accumulate` gets the slices of one partition, if it has any, once their groups exist.
  void add(
      std::span<PartitionedKeys> round, CallContext&,
      FunctionRef<void(std::span<const PartitionSlice>)> accumulate = [](auto) {});

  /// Adds whole columns, in rounds, and writes the group of each row. Returns the groups' first rows.
  std::vector<uint32_t> add_columns(std::span<const ArrayPtr> key_columns, std::span<GroupId> group_of_row,
                                    CallContext&);

  /// Writes the group of each key, or GroupTable::kAbsent.
  void find(const KeySpan&, GroupId*) const;

 private:
  const KeyLayout& layout_;
  int partition_bits_;
  std::vector<std::unique_ptr<GroupTable>> tables_;
};

}  // namespace quorvane
