#include "query/operators/aggregate/ranged_keys.h"

#include <algorithm>
#include <bit>
#include <numeric>

#include "base/prefetch.h"
#include "query/operators/work_sizes.h"

namespace quorvane {

int partition_bits_for(uint64_t keys) {
  return std::bit_width(std::clamp<uint64_t>(keys / work_sizes().partition_keys, 1, 1 << kRangeBits) - 1);
}

RangedKeys::RangedKeys(KeyWords words, std::span<uint32_t> places) : keys_(std::move(words)) {
  const KeySpan keys = keys_.keys();
  std::array<uint32_t, 1 << kRangeBits> counts{};
  for (size_t i = 0; i < keys.count; ++i) ++counts[partition_of(keys.hash(i), kRangeBits)];
  std::partial_sum(counts.begin(), counts.end(), starts_.begin() + 1);

  PoolVector<uint64_t> sorted(keys.count * keys.width);
  with_fixed_width(keys.width, [&, keys, places, to = sorted.data()]<size_t Width> {
    const size_t width = Width ? Width : keys.width;
    auto next_places = starts_;
    const uint64_t* key = keys.words;
    for (uint32_t& place : places) {
      place = next_places[partition_of(*key, kRangeBits)]++;
      prefetch_ahead(to + place * width, kCacheLineBytes);
      for (uint64_t *out = to + place * width, *end = out + width; out != end;) *out++ = *key++;
    }
  });
  keys_.replace_words(std::move(sorted));
}

void RangedKeys::prefetch_slice(size_t partition, int partition_bits) const {
  const KeySpan keys = slice(partition, partition_bits);
  prefetch_all(keys.words, keys.count * keys.width);
}

}  // namespace quorvane
