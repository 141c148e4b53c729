#include "query/operators/aggregate/addressed_groups.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <bit>
#include <numeric>

#include "base/assert.h"
#include "base/parallel.h"
#include "base/prefetch.h"
#include "data/array_writer.h"
#include "data/take_rows.h"
#include "query/operators/aggregate/aggregate_states.h"
#include "query/operators/aggregate/grouping.h"
#include "query/operators/map_batches.h"

namespace quorvane {
namespace {

/// A batch in the order of its partitions.
struct PartitionedBatch {
  ArrayPtr keys;                 // In row order.
  std::vector<uint32_t> starts;  // Where each partition starts, and where the last one ends.
  PoolVector<uint32_t> entries;  // The row in the high 16 bits, its position in the partition in the low ones.
  std::vector<ArrayPtr> inputs;  // One for each aggregate, in the order of the entries.
  PoolVector<uint8_t> is_first;  // Whether each row is the first of its group.

  void prefetch(size_t partition) const {
    const size_t first = starts[partition], count = starts[partition + 1] - first;
    prefetch_all(entries.data() + first, count);
    for (const ArrayPtr& input : inputs)
      if (input && arrow::is_numeric(input->type_id()))
        prefetch_all(input->data()->GetValues<uint64_t>(1) + first, count);
  }
};

class AddressedAggregation {
 public:
  AddressedAggregation(const arrow::Schema& input, int key, IntegerRange range, std::span<const Aggregate> aggregates)
      : key_(key),
        lowest_(range.lowest),
        null_address_(range.span() + 1),
        position_bits_(std::clamp<int>(std::bit_width(null_address_) - 6, 0, 16)),
        partition_bits_(std::bit_width(null_address_) - position_bits_),
        aggregates_(aggregates.begin(), aggregates.end()),
        seen_(size_t{1} << partition_bits_) {
    for (const Aggregate& aggregate : aggregates)
      states_.push_back(make_states(aggregate, input_type(aggregate, input), partition_bits_));
  }

  void read(const Stream& input, MemoryCharge& charge, CallContext& context) {
    for (Rounds round(input.morsels, Rounds::kLargestRound); round; round.advance()) {
      std::vector<PartitionedBatch> batches =
          map_batches(input, round, context, [&](const arrow::RecordBatch& batch) { return partition(batch); });
      parallel_for(context, seen_.size(), [&](size_t partition) {
        for (size_t i = 0; i < batches.size(); ++i) {
          if (i + 1 < batches.size()) batches[i + 1].prefetch(partition);
          accumulate(batches[i], partition);
        }
      });
      for (ArrayPtr& keys :
           map_ordered(context, batches.size(), [&](size_t i) { return new_keys(std::move(batches[i])); })) {
        charge.add(keys->length() * kBytesPerGroup);
        if (keys->length() > 0) found_.push_back(std::move(keys));
      }
    }
  }

  size_t morsels() const { return found_.size(); }

  BatchPtr finish(size_t morsel, const ArrowSchemaPtr& schema) const {
    PoolVector<uint32_t> ids = addresses(found_[morsel]);
    for (uint32_t& id : ids) id = position_of(id) << partition_bits_ | id >> position_bits_;
    std::vector<ArrayPtr> columns{found_[morsel]};
    for (const auto& states : states_) columns.push_back(states->finish(ids));
    return make_batch(schema, ids.size(), std::move(columns));
  }

 private:
  uint32_t position_of(uint32_t address) const { return address & ((1 << position_bits_) - 1); }

  PoolVector<uint32_t> addresses(const ArrayPtr& keys) const {
    const ArrayPtr wide = widened(keys);
    PoolVector<uint32_t> all(keys->length());
    const uint64_t* values = wide->data()->GetValues<uint64_t>(1);
    std::transform(values, values + all.size(), all.begin(), [lowest = lowest_](uint64_t key) { return key - lowest; });
    for (size_t row = 0; keys->null_count() > 0 && row < all.size(); ++row)
      if (keys->IsNull(row)) all[row] = null_address_;
    return all;
  }

  PartitionedBatch partition(const arrow::RecordBatch& batch) const {
    const size_t rows = batch.num_rows();
    QV_ASSERT(rows <= kMorselRows);
    PartitionedBatch sorted{batch.column(key_),
                            std::vector<uint32_t>(seen_.size() + 1),
                            PoolVector<uint32_t>(rows),
                            {},
                            PoolVector<uint8_t>(rows, false)};
    PoolVector<uint32_t> places = addresses(sorted.keys);
    const int bits = position_bits_;
    for (const uint32_t address : places) ++sorted.starts[(address >> bits) + 1];
    std::partial_sum(sorted.starts.begin(), sorted.starts.end(), sorted.starts.begin());

    std::vector<uint32_t> next_places = sorted.starts;
    uint32_t* entries = sorted.entries.data();
    for (uint32_t row = 0, mask = position_of(UINT32_MAX); row < rows; ++row) {
      const uint32_t address = places[row], place = places[row] = next_places[address >> bits]++;
      prefetch_ahead(entries + place, kCacheLineBytes);
      entries[place] = row << 16 | (address & mask);
    }
    for (const Aggregate& aggregate : aggregates_) {
      const bool has_column = input_type(aggregate, *batch.schema()) != nullptr;
      const ArrayPtr input = has_column ? state_input(aggregate, batch.column(aggregate.column)) : nullptr;
      sorted.inputs.push_back(input ? scatter_rows(input, places) : nullptr);
    }
    return sorted;
  }

  void accumulate(PartitionedBatch& batch, size_t partition) {
    constexpr size_t kBlockRows = 1024;
    std::vector<uint8_t>& seen = seen_[partition];
    for (size_t first = batch.starts[partition], end = batch.starts[partition + 1]; first < end; first += kBlockRows) {
      if (seen.empty()) {
        seen.resize(size_t{1} << position_bits_);
        for (const auto& states : states_) states->grow(partition, seen.size());
      }
      const std::span entries = std::span(batch.entries).subspan(first, std::min(kBlockRows, end - first));
      uint32_t positions[kBlockRows], first_rows[kBlockRows + 1];
      size_t found = 0;
      uint8_t* is_seen = seen.data();
      for (size_t i = 0; i < entries.size(); ++i) {
        first_rows[found] = entries[i] >> 16;
        found += !std::exchange(is_seen[positions[i] = entries[i] & 0xFFFF], true);
      }
      for (const uint32_t row : std::span(first_rows, found)) batch.is_first[row] = true;
      for (size_t i = 0; i < states_.size(); ++i)
        states_[i]->update(partition, std::span(positions, entries.size()), batch.inputs[i].get(), first);
    }
  }

  static ArrayPtr new_keys(PartitionedBatch batch) {
    const size_t rows = batch.is_first.size();
    PoolVector<uint64_t> bits(words_for_bits(rows));
    write_bits(bits.data(), rows, [is_first = batch.is_first.data()](size_t row) { return is_first[row]; });
    PoolVector<uint32_t> first_rows(count_bits(bits.data(), rows));
    for_each_set_bit(bits.data(), rows, [next = first_rows.data()](size_t row) mutable { *next++ = row; });
    return take_rows(*batch.keys, first_rows);
  }

  const int key_;
  const uint64_t lowest_;
  const uint32_t null_address_;
  const int position_bits_;
  const int partition_bits_;
  const std::vector<Aggregate> aggregates_;
  std::vector<std::unique_ptr<AggregateStates>> states_;
  std::vector<std::vector<uint8_t>> seen_;  // By partition and position. Empty until the partition has a row.
  std::vector<ArrayPtr> found_;             // The keys, in the order of their first rows.
};

}  // namespace

Stream aggregate_by_address(const Stream& input, int key, IntegerRange range, std::span<const Aggregate> aggregates,
                            MemoryCharge& charge, CallContext& context) {
  QV_ASSERT(range.span() < kMostAddresses);
  auto aggregation = std::make_shared<AddressedAggregation>(*input.schema, key, range, aggregates);
  aggregation->read(input, charge, context);
  const ArrowSchemaPtr schema = schema_of_groups(*input.schema, {&key, 1}, aggregates);
  return {schema, aggregation->morsels(), [=](size_t morsel, Emit emit) { emit(aggregation->finish(morsel, schema)); }};
}

}  // namespace quorvane
