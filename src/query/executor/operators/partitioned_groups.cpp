#include "query/executor/operators/partitioned_groups.h"

#include <arrow/array.h>

#include <algorithm>
#include <bit>
#include <numeric>

#include "base/bits.h"
#include "base/error.h"
#include "base/numbers.h"
#include "base/parallel.h"
#include "data/rows.h"
#include "data/take_rows.h"
#include "query/executor/operators/work_sizes.h"

namespace quorvane {
namespace {

constexpr size_t kBlockKeys = 256;

uint8_t range_of(uint64_t hash) { return hash >> 56; }

void sort_by_range(const KeyLayout& layout, Parcel& parcel) {
  const KeySpan keys = parcel.keys.keys();
  PoolVector<uint8_t> ranges(keys.count);
  std::array<uint32_t, kHashRanges> places{};
  uint64_t hashes[kBlockKeys];
  for (size_t first = 0; first < keys.count; first += kBlockKeys) {
    const size_t count = std::min(kBlockKeys, keys.count - first);
    hash_keys(layout, keys.slice(first, count), hashes);
    uint8_t* block = &ranges[first];
    for (size_t i = 0; i < count; ++i) ++places[block[i] = range_of(hashes[i])];
  }
  std::partial_sum(places.begin(), places.end(), parcel.range_starts.begin() + 1);
  std::copy_n(parcel.range_starts.begin(), kHashRanges, places.begin());

  parcel.entries.resize(keys.count);
  for (size_t i = 0; i < keys.count; ++i) parcel.entries[places[ranges[i]]++] = i;
  parcel.keys.reorder(parcel.entries);
  parcel.groups.resize(keys.count);
}

}  // namespace

Parcel::Parcel(const KeyLayout& layout, std::span<const ArrayPtr> key_columns, size_t rows)
    : local(group_by_codes(key_columns, rows)) {
  if (local) {
    std::vector<ArrayPtr> entry_keys;
    for (const ArrayPtr& column : key_columns) entry_keys.push_back(at_entries(column));
    keys = KeyWords(layout, entry_keys, local->first_rows.size());
  } else {
    keys = KeyWords(layout, key_columns, rows);
    local = group_by_hashing(layout, keys.keys());
    if (local) keys.reorder(local->first_rows);
  }
  sort_by_range(layout, *this);
}

ArrayPtr Parcel::at_entries(const ArrayPtr& column) const {
  return local ? take_rows(*column, local->first_rows) : column;
}

PoolVector<uint32_t> Parcel::new_rows() const {
  PoolVector<uint32_t> rows(new_entries.size());
  std::ranges::transform(new_entries, rows.begin(), [&](uint32_t entry) { return row_of(entry); });
  return rows;
}

uint64_t entry_count(std::span<const Parcel> parcels) {
  uint64_t count = 0;
  for (const Parcel& parcel : parcels) count += parcel.entries.size();
  return count;
}

PartitionedGroups::PartitionedGroups(const KeyLayout& layout, uint64_t expected_entries) : layout_(layout) {
  const size_t partitions = std::clamp<uint64_t>(expected_entries / work_sizes().partition_keys, 1, kHashRanges);
  partition_bits_ = std::bit_width(partitions - 1);
  for (size_t i = 0; i < size_t{1} << partition_bits_; ++i) tables_.emplace_back(layout);
}

size_t PartitionedGroups::id_limit() const {
  size_t largest = 0;
  for (const GroupTable& table : tables_) largest = std::max<size_t>(largest, table.size());
  return largest << partition_bits_;
}

std::pair<size_t, size_t> PartitionedGroups::share_of(const Parcel& parcel, size_t partition) const {
  const size_t ranges = kHashRanges >> partition_bits_;
  return {parcel.range_starts[partition * ranges], parcel.range_starts[(partition + 1) * ranges]};
}

void PartitionedGroups::add(std::span<Parcel> wave, Work& work, FunctionRef<void(const Share&)> fold) {
  const size_t partitions = partition_count();
  const size_t steps = wave.size() + 1;
  std::vector<uint32_t> sizes(partitions * steps);  // Has for each partition its size before and after each parcel.
  parallel_for(work, partitions, [&](size_t partition) {
    GroupTable& table = tables_[partition];
    sizes[partition * steps] = table.size();
    for (size_t i = 0; i < wave.size(); ++i) {
      Parcel& parcel = wave[i];
      const auto [first, end] = share_of(parcel, partition);
      if (first < end) {
        table.add(parcel.keys.keys().slice(first, end - first), &parcel.groups[first]);
        fold({i, partition, first, std::span(parcel.groups).subspan(first, end - first)});
      }
      sizes[partition * steps + i + 1] = table.size();
    }
  });
  if (id_limit() >= GroupTable::kAbsent)
    throw Error{ErrorKind::unsupported, "Too many groups: a query can tell at most about 4 billion keys apart"};

  parallel_for(work, wave.size(), [&](size_t i) {
    wave[i].keys = {};
    find_new_entries(wave[i], &sizes[i], steps);
  });
}

void PartitionedGroups::find_new_entries(Parcel& parcel, const uint32_t* sizes, size_t stride) const {
  size_t new_count = 0;
  for (size_t partition = 0; partition < partition_count(); ++partition)
    new_count += sizes[partition * stride + 1] - sizes[partition * stride];
  if (new_count == 0) return;

  // A partition numbers its new groups one after the other, so the first entry of each is where the next number is.
  const size_t entry_count = parcel.entries.size();
  PoolVector<uint32_t> places(new_count + 1);
  PoolVector<uint64_t> is_new(words_for_bits(entry_count), 0);
  PoolVector<GroupId> group_of_entry(entry_count);
  for (size_t partition = 0; partition < partition_count(); ++partition) {
    const uint32_t before = sizes[partition * stride], after = sizes[partition * stride + 1];
    const uint32_t* groups = parcel.groups.data();
    for (uint32_t next = before, place = share_of(parcel, partition).first; next < after; ++place) {
      places[next - before] = place;
      next += groups[place] == next;
    }
    for (uint32_t group = before; group < after; ++group) {
      const uint32_t entry = parcel.entries[places[group - before]];
      set_bit(is_new.data(), entry);
      group_of_entry[entry] = group << partition_bits_ | partition;
    }
  }

  parcel.new_entries.resize(new_count);
  parcel.new_groups.resize(new_count);
  size_t found = 0;
  for_each_set_bit(is_new.data(), entry_count, [&](size_t entry) {
    parcel.new_entries[found] = entry;
    parcel.new_groups[found++] = group_of_entry[entry];
  });
}

std::vector<uint32_t> PartitionedGroups::add_columns(std::span<const ArrayPtr> key_columns,
                                                     std::span<GroupId> group_of_row, Work& work) {
  const size_t rows = group_of_row.size();
  const size_t wave_rows = work_sizes().wave_keys;
  std::vector<uint32_t> first_rows;
  for (size_t first = 0; first < rows; first += wave_rows) {
    const std::span<GroupId> wave = group_of_row.subspan(first, std::min(wave_rows, rows - first));
    auto slice = [&](size_t i) {
      return wave.subspan(i * kPickableRows).first(std::min<size_t>(kPickableRows, wave.size() - i * kPickableRows));
    };
    std::vector<Parcel> parcels = map_ordered(work, divide_up(wave.size(), kPickableRows), [&](size_t i) {
      std::vector<ArrayPtr> columns;
      for (const ArrayPtr& column : key_columns)
        columns.push_back(column->Slice(first + i * kPickableRows, slice(i).size()));
      return Parcel(layout_, columns, slice(i).size());
    });
    add(parcels, work);
    parallel_for(work, parcels.size(), [&](size_t i) { groups_of_rows(parcels[i], slice(i)); });
    for (size_t i = 0; i < parcels.size(); ++i)
      for (uint32_t row : parcels[i].new_rows()) first_rows.push_back(first + i * kPickableRows + row);
  }
  return first_rows;
}

void PartitionedGroups::groups_of_rows(const Parcel& parcel, std::span<GroupId> out) const {
  PoolVector<GroupId> group_of_slot(parcel.local ? parcel.local->slots : 0);
  for (size_t partition = 0; partition < partition_count(); ++partition) {
    const auto [first, end] = share_of(parcel, partition);
    for (size_t place = first; place < end; ++place) {
      const uint32_t row = parcel.row_of(parcel.entries[place]);
      (parcel.local ? group_of_slot[parcel.local->slot_of(row)] : out[row]) =
          parcel.groups[place] << partition_bits_ | partition;
    }
  }
  if (!parcel.local) return;
  for (size_t row = 0; row < out.size(); ++row) out[row] = group_of_slot[parcel.local->slot_of(row)];
}

void PartitionedGroups::find(const KeySpan& keys, GroupId* out) const {
  uint64_t hashes[kBlockKeys];
  const int shift = 8 - partition_bits_;
  for (size_t first = 0; first < keys.count; first += kBlockKeys) {
    const size_t count = std::min(kBlockKeys, keys.count - first);
    hash_keys(layout_, keys.slice(first, count), hashes);
    for (size_t i = 0; i < count; ++i) tables_[range_of(hashes[i]) >> shift].prefetch_slot(hashes[i]);
    for (size_t i = 0; i < count; ++i) tables_[range_of(hashes[i]) >> shift].prefetch_key(hashes[i]);
    for (size_t i = 0; i < count; ++i) {
      const size_t partition = range_of(hashes[i]) >> shift;
      const uint32_t group = tables_[partition].find({keys[first + i], keys.width}, hashes[i]);
      out[first + i] = group == GroupTable::kAbsent ? group : group << partition_bits_ | partition;
    }
  }
}

}  // namespace quorvane
