// The second level of grouping: keys are spread by their hashes over partitions, each with a GroupTable
// small enough for a core's cache. Batches come in waves, and each wave takes two parallel steps:
//
//   1. Each batch becomes a Parcel: its entries, sorted by partition.
//   2. Each partition adds its share of every parcel, in the order of the parcels.
//
// After that a parcel knows the groups of its entries, and which entries were the first of theirs. So
// values are folded in the order of their rows and groups are found in the order of their first rows,
// whatever the hashes, the waves and the number of lanes.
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

/// Names a group by its partition, in the low bits, and its number there. Ids have gaps, and differ from run to run.
using GroupId = uint32_t;

/// Holds the keys of one batch. Its entries are the batch's own groups or, where those didn't pay, its rows. Each
/// entry has a place in the order by partition.
class PartitionedKeys {
 public:
  /// Needs at least one row.
  PartitionedKeys(const KeyLayout&, std::span<const ArrayPtr> key_columns, size_t rows);

  size_t size() const { return places_.size(); }
  uint32_t row_of(uint32_t entry) const { return local ? local->first_rows[entry] : entry; }
  uint32_t place_of(uint32_t entry) const { return places_[entry]; }

  /// Returns the cell of a column of the batch for each entry.
  ArrayPtr by_entry(const ArrayPtr& column) const;

  /// Returns the cell for each place, where the entries are the rows.
  ArrayPtr by_place(const ArrayPtr& column) const;

  /// Gives up all but the keys.
  RangedKeys keys() && { return std::move(keys_); }

  // These answer once the parcel has been added.
  GroupId group_of(uint32_t entry) const { return groups_[places_[entry]]; }
  void groups_of_rows(std::span<GroupId>) const;
  PoolVector<uint32_t> new_entries() const;
  PoolVector<uint32_t> new_rows() const;

  std::optional<BatchGroups> local;

 private:
  friend class PartitionedGroups;

  void prefetch_share(size_t partition, int partition_bits) const;

  PoolVector<uint32_t> places_;

  // These have an element for each place.
  RangedKeys keys_;
  PoolVector<GroupId> groups_;
  PoolVector<uint8_t> is_new_;
};

uint64_t entry_count(std::span<const PartitionedKeys>);

class PartitionedGroups {
 public:
  /// Is what one parcel has for one partition.
  struct PartitionSlice {
    size_t parcel;
    size_t partition;
    size_t first_place;
    std::span<uint32_t> groups;  // Has the numbers within the partition.
  };

  /// Has as many partitions as that many entries are worth, and refers to the layout.
  PartitionedGroups(const KeyLayout&, uint64_t expected_entries);

  int partition_bits() const { return partition_bits_; }
  size_t size_of(size_t partition) const { return tables_[partition]->size(); }

  /// Returns a number above all ids given so far.
  size_t id_limit() const;

  /// Runs step 2. `fold` gets the shares of one partition, if it has any, once their groups exist.
  void add(
      std::span<PartitionedKeys> wave, CallContext&,
      FunctionRef<void(std::span<const PartitionSlice>)> fold = [](auto) {});

  /// Adds whole columns, in waves, and writes the group of each of their rows. Returns the groups' first rows.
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
