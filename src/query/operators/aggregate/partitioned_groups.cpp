#include "query/operators/aggregate/partitioned_groups.h"

#include <arrow/array.h>

#include <algorithm>
#include <numeric>

#include "base/assert.h"
#include "base/bits.h"
#include "base/error.h"
#include "base/numbers.h"
#include "base/parallel.h"
#include "base/prefetch.h"
#include "data/row_selection.h"
#include "data/take_rows.h"
#include "query/operators/columns.h"
#include "query/operators/work_sizes.h"

namespace quorvane {

PartitionedKeys::PartitionedKeys(const KeyLayout& layout, std::span<const ArrayPtr> key_columns, size_t rows)
    : local(group_by_codes(key_columns, rows)) {
  QV_ASSERT(rows > 0);
  KeyWords words;
  if (!local) {
    words = KeyWords(layout, key_columns, rows);
    local = group_by_hashing(layout, words.keys());
  }
  if (local) {
    std::vector<ArrayPtr> entry_keys;
    for (const ArrayPtr& column : key_columns) entry_keys.push_back(by_entry(column));
    words = KeyWords(layout, entry_keys, local->first_rows.size());
  }
  places_.resize(words.keys().count);
  keys_ = RangedKeys(std::move(words), places_);
  groups_.resize(size());
  is_new_.resize(size());
}

ArrayPtr PartitionedKeys::by_entry(const ArrayPtr& column) const {
  return local ? take_rows(*column, local->first_rows) : column;
}

ArrayPtr PartitionedKeys::by_place(const ArrayPtr& column) const {
  QV_ASSERT(!local);
  return scatter_rows(column, places_);
}

void PartitionedKeys::groups_of_rows(std::span<GroupId> out) const {
  if (!local) {
    for (size_t row = 0; row < out.size(); ++row) out[row] = group_of(row);
    return;
  }
  PoolVector<GroupId> group_of_slot(local->slots);
  for (size_t entry = 0; entry < size(); ++entry) group_of_slot[local->slot_of(row_of(entry))] = group_of(entry);
  for (size_t row = 0; row < out.size(); ++row) out[row] = group_of_slot[local->slot_of(row)];
}

PoolVector<uint32_t> PartitionedKeys::new_entries() const {
  PoolVector<uint32_t> entries(std::accumulate(is_new_.begin(), is_new_.end(), uint32_t{0}));
  if (entries.empty()) return entries;
  PoolVector<uint64_t> bits(words_for_bits(size()));
  write_bits(bits.data(), size(), [&](size_t entry) { return is_new_[places_[entry]]; });
  for_each_set_bit(bits.data(), size(), [next = entries.data()](size_t entry) mutable { *next++ = entry; });
  return entries;
}

PoolVector<uint32_t> PartitionedKeys::new_rows() const {
  PoolVector<uint32_t> rows = new_entries();
  for (uint32_t& entry : rows) entry = row_of(entry);
  return rows;
}

void PartitionedKeys::prefetch_slice(size_t partition, int partition_bits) const {
  const size_t first = keys_.first_place(partition, partition_bits);
  const size_t count = keys_.first_place(partition + 1, partition_bits) - first;
  keys_.prefetch_slice(partition, partition_bits);
  prefetch_all(groups_.data() + first, count);
  prefetch_all(is_new_.data() + first, count);
}

uint64_t entry_count(std::span<const PartitionedKeys> batches) {
  uint64_t count = 0;
  for (const PartitionedKeys& batch : batches) count += batch.size();
  return count;
}

PartitionedGroups::PartitionedGroups(const KeyLayout& layout, uint64_t expected_entries)
    : layout_(layout), partition_bits_(partition_bits_for(expected_entries)) {
  for (size_t i = 0; i < size_t{1} << partition_bits_; ++i) tables_.push_back(std::make_unique<GroupTable>(layout));
}

size_t PartitionedGroups::id_limit() const {
  size_t largest = 0;
  for (const auto& table : tables_) largest = std::max<size_t>(largest, table->size());
  return largest << partition_bits_;
}

void PartitionedGroups::add(std::span<PartitionedKeys> round, CallContext& context,
                            FunctionRef<void(std::span<const PartitionSlice>)> accumulate) {
  parallel_for(context, tables_.size(), [&](size_t partition) {
    std::vector<PartitionSlice> slices;
    slices.reserve(round.size());
    for (size_t i = 0; i < round.size(); ++i) {
      if (i + 1 < round.size()) round[i + 1].prefetch_slice(partition, partition_bits_);
      PartitionedKeys& batch = round[i];
      const KeySpan keys = batch.keys_.slice(partition, partition_bits_);
      if (keys.count == 0) continue;
      const size_t first = batch.keys_.first_place(partition, partition_bits_);
      const std::span groups = std::span(batch.groups_).subspan(first, keys.count);
      tables_[partition]->add(keys, groups.data(), &batch.is_new_[first]);
      slices.push_back({i, partition, first, groups});
    }
    if (!slices.empty()) accumulate(slices);
    for (const int bits = partition_bits_; const PartitionSlice& slice : slices)
      for (GroupId& group : slice.groups) group = group << bits | partition;
  });
  for (PartitionedKeys& batch : round) batch.keys_ = {};
  if (id_limit() >= GroupTable::kAbsent)
    throw Error{ErrorKind::unsupported, "Too many groups: a query can tell at most about 4 billion keys apart"};
}

std::vector<uint32_t> PartitionedGroups::add_columns(std::span<const ArrayPtr> key_columns,
                                                     std::span<GroupId> group_of_row, CallContext& context) {
  std::vector<uint32_t> first_rows;
  for (size_t first = 0; first < group_of_row.size(); first += work_sizes().round_keys) {
    const size_t end = std::min(first + work_sizes().round_keys, group_of_row.size());
    auto start_of = [&](size_t i) { return first + i * kMorselRows; };
    auto rows_in = [&](size_t i) { return std::min<size_t>(kMorselRows, end - start_of(i)); };
    std::vector<PartitionedKeys> batches = map_ordered(context, divide_up(end - first, kMorselRows), [&](size_t i) {
      std::vector<ArrayPtr> columns;
      for (const ArrayPtr& column : key_columns) columns.push_back(column->Slice(start_of(i), rows_in(i)));
      return PartitionedKeys(layout_, columns, rows_in(i));
    });
    add(batches, context);
    const auto new_rows = map_ordered(context, batches.size(), [&](size_t i) {
      batches[i].groups_of_rows(group_of_row.subspan(start_of(i), rows_in(i)));
      return batches[i].new_rows();
    });
    for (size_t i = 0; i < batches.size(); ++i)
      for (uint32_t row : new_rows[i]) first_rows.push_back(start_of(i) + row);
  }
  return first_rows;
}

void PartitionedGroups::find(const KeySpan& keys, GroupId* out) const {
  constexpr size_t kBlockKeys = 64;
  auto partition = [&](size_t i) { return partition_of(keys.hash(i), partition_bits_); };
  for (size_t first = 0; first < keys.count; first += kBlockKeys) {
    const size_t end = std::min(first + kBlockKeys, keys.count);
    for (size_t i = first; i < end; ++i) tables_[partition(i)]->prefetch_slot(keys.hash(i));
    for (size_t i = first; i < end; ++i) tables_[partition(i)]->prefetch_key(keys.hash(i));
    for (size_t i = first; i < end; ++i) {
      const uint32_t group = tables_[partition(i)]->find({keys[i], keys.width});
      out[i] = group == GroupTable::kAbsent ? group : group << partition_bits_ | partition(i);
    }
  }
}

}  // namespace quorvane
