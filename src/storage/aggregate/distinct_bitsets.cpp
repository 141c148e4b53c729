#include "storage/aggregate/distinct_bitsets.h"

#include <algorithm>
#include <atomic>

#include "base/numbers.h"
#include "base/parallel.h"
#include "data/take_rows.h"
#include "data/text_column.h"
#include "storage/aggregate/aggregate_spec.h"

namespace quorvane {
namespace {

constexpr uint64_t kMostPairBytes = 64 << 20;
constexpr uint64_t kMostPrivateBytes = 2 << 20;

/// Clearing and counting more bits than this would take longer than hashing the rows.
uint64_t most_codes(const Snapshot& table) { return std::clamp<uint64_t>(4 * table.live_rows, 1'000'000, INT32_MAX); }
uint64_t most_pair_bytes(const Snapshot& table) {
  return std::clamp<uint64_t>(8 * table.live_rows, 1 << 20, kMostPairBytes);
}

void merge_bits(std::span<uint64_t> into, std::span<const uint64_t> from) {
  for (size_t i = 0; i < from.size(); ++i) into[i] |= from[i];
}

/// The slots of a stripe of consecutive morsels, in the order of their first appearance.
struct FirstAppearances {
  PoolVector<uint64_t> seen;
  PoolVector<uint32_t> slots;

  void add(std::span<const uint32_t> block) {
    size_t count = slots.size();
    slots.resize(count + block.size());
    uint32_t* out = slots.data();
    for (uint64_t* words = seen.data(); const uint32_t slot : block) {
      out[count] = slot;
      count += !get_bit(words, slot);
      set_bit(words, slot);
    }
    slots.resize(count);
  }

  void remove(const uint64_t* unwanted) {
    size_t count = 0;
    for (const uint32_t slot : slots) {
      slots[count] = slot;
      count += !get_bit(unwanted, slot);
    }
    slots.resize(count);
  }
};

FirstAppearances scan_stripe(const Scan& scan, std::span<const Selection> morsels, const GroupSlots& slots,
                             uint64_t enough) {
  FirstAppearances found{.seen = PoolVector<uint64_t>(words_for_bits(slots.size()), 0), .slots = {}};
  found.slots.reserve(std::min<uint64_t>(count_rows(morsels), slots.size()) + kFilterBlockRows);
  for (size_t i = 0; i < morsels.size() && found.slots.size() < enough; ++i) {
    scan.context().check_cancelled();
    SegmentReader reader = scan.reader(morsels[i]);
    const CodeReader read_slots = slots.on(reader);
    scan.for_each_passing(morsels[i], reader, [&](const RowSelection& rows) {
      for (int64_t first = 0; first < rows.count; first += kFilterBlockRows) {
        const RowSelection block = block_at(rows, first);
        uint32_t block_slots[kFilterBlockRows];
        read_slots(block, block_slots);
        found.add(std::span(block_slots, block.count));
      }
      return found.slots.size() < enough;
    });
  }
  return found;
}

/// The result doesn't depend on how the table is cut, so here the number of workers may decide that.
std::vector<FirstAppearances> scan_stripes(const Scan& scan, const GroupSlots& slots, uint64_t enough) {
  // Once all slots are found, further rows can only matter by making a condition fail.
  if (scan.passes_every_live_row()) enough = std::min<uint64_t>(enough, slots.size());
  const std::span<const Selection> morsels = scan.morsels();
  const size_t count = std::clamp<size_t>(count_rows(morsels) / kMorselRows, !morsels.empty(), worker_count());
  return map_ordered(scan.context(), count,
                     [&](size_t i) { return scan_stripe(scan, stripe_of(morsels, i, count), slots, enough); });
}

}  // namespace

std::optional<std::vector<ArrayPtr>> distinct_keys(std::span<const Scan> scans, std::span<const GroupKey> keys,
                                                   uint64_t enough) {
  const Snapshot& table = scans.front().snapshot();
  CallContext& context = scans.front().context();
  const std::optional<GroupSlots> slots = GroupSlots::make(table, keys, most_codes(table), context);
  if (!slots) return std::nullopt;

  PoolVector<uint32_t> found;
  PoolVector<uint64_t> seen(words_for_bits(slots->size()), 0);
  for (const Scan& scan : scans) {
    std::vector<FirstAppearances> stripes = scan_stripes(scan, *slots, enough);
    // Each stripe gets the bits of all before it in the place of its own.
    for (FirstAppearances& stripe : stripes) {
      std::swap(stripe.seen, seen);
      merge_bits(seen, stripe.seen);
    }
    parallel_for(context, stripes.size(), [&](size_t i) { stripes[i].remove(stripes[i].seen.data()); });
    for (const FirstAppearances& stripe : stripes) found.insert(found.end(), stripe.slots.begin(), stripe.slots.end());
  }
  return slots->decode(std::span(found).first(std::min<uint64_t>(found.size(), enough)));
}

std::optional<DistinctBitsets> DistinctBitsets::make(const Snapshot& table, const GroupKey& key, uint32_t slots,
                                                     CallContext& context) {
  DistinctBitsets bits;
  bits.coder_ = KeyCoder::make(table, key, most_codes(table), context);
  if (!bits.coder_) return std::nullopt;
  bits.words_per_slot_ = words_for_bits(bits.coder_->size());
  bits.words_ = bits.words_per_slot_ * slots;
  const uint64_t bytes = bits.words_ * sizeof(uint64_t);
  if (bytes >= most_pair_bytes(table)) return std::nullopt;

  bits.is_shared_ = bytes > kMostPrivateBytes;
  bits.bitsets_.resize(bits.is_shared_ ? 1 : worker_count());
  PoolVector<uint64_t>& first = bits.bitsets_[0];
  first.resize(bits.words_);
  constexpr size_t kWordsPerTask = kMostPrivateBytes / sizeof(uint64_t);
  parallel_for(context, divide_up(first.size(), kWordsPerTask), [&](size_t i) {
    std::fill_n(&first[i * kWordsPerTask], std::min(kWordsPerTask, first.size() - i * kWordsPerTask), 0);
  });
  return bits;
}

void DistinctBitsets::mark(const uint32_t* slots, std::span<const uint32_t> codes) {
  PoolVector<uint64_t>& bitset = bitsets_[is_shared_ ? 0 : current_worker()];
  if (bitset.empty()) bitset.assign(words_, 0);
  auto word_of = [=, words = bitset.data(), stride = words_per_slot_](size_t i) {
    return words + slots[i] * stride + codes[i] / 64;
  };
  if (!is_shared_) {
    for (size_t i = 0; i < codes.size(); ++i) set_bit(word_of(i), codes[i] % 64);
    return;
  }
  // An atomic update waits for its cache line, so all lines of the block are requested first.
  for (size_t i = 0; i < codes.size(); ++i) __builtin_prefetch(word_of(i), 1);
  for (size_t i = 0; i < codes.size(); ++i) {
    const std::atomic_ref word(*word_of(i));
    const uint64_t bit = uint64_t{1} << codes[i] % 64;
    if (!(word.load(std::memory_order_relaxed) & bit)) word.fetch_or(bit, std::memory_order_relaxed);
  }
}

void DistinctBitsets::close() {
  for (size_t i = 1; i < bitsets_.size(); ++i) merge_bits(bitsets_[0], bitsets_[i]);
  bitsets_.resize(1);
  for (size_t word = 0; coder_->has_null() && word < words_; word += words_per_slot_) clear_bit(&bitsets_[0][word], 0);
}

QUORVANE_HOT_LOOP int64_t DistinctBitsets::count(uint32_t slot) const {
  return count_bits(words_of(slot), coder_->size());
}

ArrayPtr DistinctBitsets::extreme_texts(std::span<const uint32_t> slots, bool largest) const {
  const ArrayPtr values = coder_->decode_all();
  const TextColumn texts(*values);
  std::vector<uint32_t> extremes;
  for (const uint32_t slot : slots) {
    uint32_t& best = extremes.emplace_back(kNoRow);
    for_each_set_bit(words_of(slot), coder_->size(), [&](size_t code) {
      if (best == kNoRow || (texts[code] > texts[best]) == largest) best = code;
    });
  }
  return take_rows(*values, extremes);
}

}  // namespace quorvane
