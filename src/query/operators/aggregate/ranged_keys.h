// Keys sorted by the top bits of their hashes, so that each of any 2^n partitions finds its share in one piece.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "query/operators/aggregate/key_words.h"

namespace quorvane {

/// Bounds the number of partitions: each has one range of hashes, or several neighbours.
inline constexpr int kRangeBits = 8;

/// Returns the n of as many partitions as that many keys are worth.
int partition_bits_for(uint64_t keys);

inline size_t partition_of(uint64_t hash, int partition_bits) { return hash >> 1 >> (63 - partition_bits); }

class RangedKeys {
 public:
  RangedKeys() = default;

  /// Writes the place at which each key has come to lie. The keys of one range keep their order.
  RangedKeys(KeyWords, std::span<uint32_t> places);

  size_t size() const { return starts_.back(); }
  size_t first_place(size_t partition, int partition_bits) const {
    return starts_[partition << (kRangeBits - partition_bits)];
  }

  KeySpan share(size_t partition, int partition_bits) const {
    const size_t first = first_place(partition, partition_bits);
    return keys_.keys().slice(first, first_place(partition + 1, partition_bits) - first);
  }

  /// Starts to load a share. It is too short for the processor to notice in time that it is read in order.
  void prefetch_share(size_t partition, int partition_bits) const;

 private:
  KeyWords keys_;
  std::array<uint32_t, (1 << kRangeBits) + 1> starts_{};
};

}  // namespace quorvane
