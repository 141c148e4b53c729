// COUNT(DISTINCT): counts the distinct pairs of value and group.
//
// Where most pairs are distinct, hash tables would be as large as the pairs themselves, and every round would have to
// fetch them from memory and grow them. So pairs are buffered, partitioned by hash, until a sample shows that half of
// them are duplicates. Pairs that stay buffered to the end are counted in tables that never leave the cache.

#include <arrow/array.h>

#include <algorithm>
#include <atomic>

#include "base/parallel.h"
#include "data/array_writer.h"
#include "query/operators/aggregate/group_values.h"
#include "query/operators/work_sizes.h"

namespace quorvane {
namespace {

constexpr size_t kBlockKeys = 1024;

/// Adds keys to a table and calls visit(block, is_new) for every block of them.
template <class Visit>
void add_in_blocks(GroupTable& table, const KeySpan& keys, Visit visit) {
  uint32_t numbers[kBlockKeys];
  uint8_t is_new[kBlockKeys];
  for (size_t first = 0; first < keys.count; first += kBlockKeys) {
    const KeySpan block = keys.slice(first, std::min(kBlockKeys, keys.count - first));
    table.add(block, numbers, is_new);
    visit(block, is_new);
  }
}

class DistinctCounts final : public GroupValues {
 public:
  DistinctCounts(const TypePtr& input, bool has_one_group)
      : columns_(has_one_group ? 1 : 2),
        layout_(has_one_group ? std::vector{input} : std::vector{input, arrow::uint32()}),
        sample_(layout_) {}

  void add(size_t batches, FunctionRef<GroupedValues(size_t)> batch, MemoryCharge& charge,
           CallContext& context) override {
    auto sort_pairs = [&](size_t i) {
      const auto [groups, values] = batch(i);
      const ArrayPtr pair[] = {values, groups};
      return values->length() > 0 ? PartitionedKeys(layout_, std::span(pair).first(columns_), values->length()).keys()
                                  : RangedKeys();
    };
    for (RangedKeys& pairs : map_ordered(context, batches, sort_pairs)) {
      add_in_blocks(sample_, pairs.slice(0, kRangeBits), [](auto...) {});
      buffered_count_ += pairs.size();
      buffered_.push_back(std::move(pairs));
    }
    const uint64_t uncharged = (expected_pairs() - std::min(expected_pairs(), counted_)) * kBytesPerKeptValue;
    const bool has_many_repeats = buffered_count_ >= std::max<uint64_t>(work_sizes().round_keys, 2 * expected_pairs());
    if (has_many_repeats || uncharged > context.memory.limit - context.memory.used)
      deduplicate_buffered(false, charge, context);
  }

  void close(size_t id_limit, MemoryCharge& charge, CallContext& context) override {
    deduplicate_buffered(true, charge, context);
    counts_.assign(id_limit, 0);
    if (columns_ == 1) counts_[0] = counted_;
    parallel_for(context, partitions_.size(), [&](size_t i) { count(partitions_[i].groups); });
    partitions_.clear();
  }

  ArrayPtr finish(const Aggregate&, std::span<const GroupId> groups) const override {
    FixedWriter<int64_t> results(arrow::int64(), groups.size());
    for (size_t i = 0; i < groups.size(); ++i) results[i] = counts_[groups[i]];
    return results.finish();
  }

 private:
  struct alignas(64) Partition {
    std::unique_ptr<GroupTable> pairs;
    PoolVector<GroupId> groups;  // The group of each pair.
  };

  uint64_t expected_pairs() const { return uint64_t{sample_.size()} << kRangeBits; }

  void deduplicate_buffered(bool is_last, MemoryCharge& charge, CallContext& context) {
    if (partitions_.empty()) partitions_.resize(1 << partition_bits_for(buffered_count_));
    uint64_t pairs = 0;
    for (size_t size :
         map_ordered(context, partitions_.size(), [&](size_t i) { return deduplicate_partition(i, is_last); }))
      pairs += size;
    buffered_.clear();
    buffered_count_ = 0;
    charge.add((pairs - counted_) * kBytesPerKeptValue);
    counted_ = pairs;
  }

  /// Returns how many distinct pairs the partition has seen.
  size_t deduplicate_partition(size_t number, bool is_last) {
    auto& [pairs, groups] = partitions_[number];
    if (!pairs) pairs = std::make_unique<GroupTable>(layout_);
    const size_t expected = std::min(expected_pairs(), counted_ + buffered_count_) / partitions_.size();
    // A table that is freed right away can afford to be sparse, which avoids most collisions.
    pairs->reserve(is_last && pairs->size() == 0 ? 2 * expected : expected + expected / 32);
    groups.reserve(columns_ == 1 ? 0 : expected + expected / 8);

    auto note_groups = [&](const KeySpan& block, const uint8_t* is_new) {
      if (columns_ == 1) return;
      size_t count = groups.size();
      groups.resize(count + block.count);
      for (size_t i = 0, id_word = layout_.value_words - 1; i < block.count; ++i) {
        groups[count] = block[i][id_word];
        count += is_new[i];
      }
      groups.resize(count);
    };
    const int bits = std::countr_zero(partitions_.size());
    for (size_t i = 0; i < buffered_.size(); ++i) {
      if (i + 1 < buffered_.size()) buffered_[i + 1].prefetch_slice(number, bits);
      add_in_blocks(*pairs, buffered_[i].slice(number, bits), note_groups);
    }
    const size_t size = pairs->size();
    if (is_last) pairs.reset();
    return size;
  }

  void count(std::span<const GroupId> groups) {
    auto add = [&](GroupId group, int64_t pairs) {
      std::atomic_ref(counts_[group]).fetch_add(pairs, std::memory_order_relaxed);
    };
    if (groups.size() < counts_.size()) {
      for (GroupId group : groups) add(group, 1);
      return;
    }
    // Workers would contend for so few counters.
    std::vector<uint32_t> own(counts_.size());
    for (GroupId group : groups) ++own[group];
    for (GroupId group = 0; group < own.size(); ++group)
      if (own[group]) add(group, own[group]);
  }

  const size_t columns_;  // The value comes first, so that the group id isn't in the word that is scrambled.
  const KeyLayout layout_;
  GroupTable sample_;  // All pairs of the first hash range.
  std::vector<RangedKeys> buffered_;
  uint64_t buffered_count_ = 0;
  std::vector<Partition> partitions_;
  uint64_t counted_ = 0;
  PoolVector<int64_t> counts_;
};

}  // namespace

std::unique_ptr<GroupValues> make_distinct_counts(const TypePtr& input, bool has_one_group) {
  return std::make_unique<DistinctCounts>(input, has_one_group);
}

}  // namespace quorvane
