// Keys radix-sorted by the top bits of their hashes, so that the slice of each of any 2^n partitions is contiguous.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "query/operators/aggregate/key_words.h"

namespace quorvane {

/// This limits the number of partitions: each has one range of hashes, or several adjacent ones.
inline constexpr int kRangeBits = 8;

/// Returns log2 of the number of partitions that suits this many keys.
int partition_bits_for(uint64_t keys);

inline size_t partition_of(uint64_t hash, int partition_bits) { return hash >> 1 >> (63 - partition_bits); }

class RangedKeys {
 public:
  RangedKeys() = default;

  /// Writes each key's position in the sorted order. The sort is stable.
  RangedKeys(KeyWords, std::span<uint32_t> places);

  size_t size() const { return starts_.back(); }
  size_t first_place(size_t partition, int partition_bits) const {
    return starts_[partition << (kRangeBits - partition_bits)];
  }

  KeySpan slice(size_t partition, int partition_bits) const {
    const size_t first = first_place(partition, partition_bits);
    return keys_.keys().slice(first, first_place(partition + 1, partition_bits) - first);
  }

  /// Prefetches a slice, which is too short for the hardware prefetcher to help.
  void prefetch_slice(size_t partition, int partition_bits) const;

 private:
  KeyWords keys_;
  std::array<uint32_t, (1 << kRangeBits) + 1> starts_{};
};

}  // namespace quorvane
