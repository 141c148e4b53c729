// The second level of grouping: keys are spread by their hashes over partitions, each with a GroupTable
// small enough for a core's cache. Batches come in waves, and each wave takes three parallel steps:
//
//   1. Each batch becomes a Parcel: its entries, sorted by partition.
//   2. Each partition adds its share of every parcel, in the order of the parcels.
//   3. Each parcel learns which of its entries were the first of their groups.
//
// So whatever is folded in step 2 is folded in the order of the rows, and step 3 gives the groups in
// the order of their first rows, whatever the hashes, the waves and the number of lanes.
#pragma once

#include <array>
#include <deque>
#include <optional>
#include <span>
#include <vector>

#include "base/function_ref.h"
#include "base/work.h"
#include "query/executor/operators/batch_groups.h"
#include "query/executor/operators/group_table.h"

namespace quorvane {

inline constexpr size_t kHashRanges = 256;

/// Names a group by its partition, in the low bits, and its number there. Ids have gaps, and differ from run to run.
using GroupId = uint32_t;

/// Holds the keys of one batch. Its entries are the batch's own groups or, where those didn't pay, its rows.
struct Parcel {
  /// Needs at least one row.
  Parcel(const KeyLayout&, std::span<const ArrayPtr> key_columns, size_t rows);

  uint32_t row_of(uint32_t entry) const { return local ? local->first_rows[entry] : entry; }

  /// Returns the rows of the new entries.
  PoolVector<uint32_t> new_rows() const;

  /// Returns the cell of a column of the batch for each entry.
  ArrayPtr at_entries(const ArrayPtr& column) const;

  std::optional<BatchGroups> local;

  // These are sorted by hash range. A partition has one range or several neighbours.
  std::array<uint32_t, kHashRanges + 1> range_starts{};
  KeyWords keys;
  PoolVector<uint32_t> entries;
  PoolVector<uint32_t> groups;  // Step 2 writes the numbers within the partitions.

  // Step 3 writes the entries that are the first of their groups, ascending, and those groups.
  PoolVector<uint32_t> new_entries;
  PoolVector<GroupId> new_groups;
};

uint64_t entry_count(std::span<const Parcel>);

class PartitionedGroups {
 public:
  /// Is what one parcel has for one partition.
  struct Share {
    size_t parcel;
    size_t partition;
    size_t first;  // Is the place in the parcel's sorted entries.
    std::span<const uint32_t> groups;
  };

  /// Has as many partitions as that many entries are worth, and refers to the layout.
  PartitionedGroups(const KeyLayout&, uint64_t expected_entries);

  size_t partition_count() const { return tables_.size(); }
  int partition_bits() const { return partition_bits_; }
  size_t size_of(size_t partition) const { return tables_[partition].size(); }

  /// Returns a number above all ids given so far.
  size_t id_limit() const;

  /// Runs steps 2 and 3. `fold` is called for each share once its groups exist.
  void add(std::span<Parcel> wave, Work&, FunctionRef<void(const Share&)> fold);
  void add(std::span<Parcel> wave, Work& work) {
    add(wave, work, [](const Share&) {});
  }

  /// Adds whole columns, in waves, and writes the group of each of their rows. Returns the groups' first rows.
  std::vector<uint32_t> add_columns(std::span<const ArrayPtr> key_columns, std::span<GroupId> group_of_row, Work&);

  /// Writes the group of each row of a parcel that has been added.
  void groups_of_rows(const Parcel&, std::span<GroupId>) const;

  /// Writes the group of each key, or GroupTable::kAbsent.
  void find(const KeySpan&, GroupId*) const;

 private:
  struct alignas(64) Partition : GroupTable {
    using GroupTable::GroupTable;
  };

  std::pair<size_t, size_t> share_of(const Parcel&, size_t partition) const;
  void find_new_entries(Parcel&, const uint32_t* sizes, size_t stride) const;

  const KeyLayout& layout_;
  int partition_bits_;
  std::deque<Partition> tables_;
};

}  // namespace quorvane
