// Bitmaps as 64-bit words, lowest bit first. The unused bits of the last word are 0.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "base/platform.h"

namespace quorvane {

constexpr size_t words_for_bits(size_t bits) { return (bits + 63) / 64; }

inline bool get_bit(const uint64_t* words, size_t i) { return words[i / 64] >> (i % 64) & 1; }
inline void set_bit(uint64_t* words, size_t i) { words[i / 64] |= uint64_t{1} << (i % 64); }
inline void clear_bit(uint64_t* words, size_t i) { words[i / 64] &= ~(uint64_t{1} << (i % 64)); }

/// Sets the first `bits` bits and clears the rest of their last word.
inline void set_all_bits(uint64_t* words, size_t bits) {
  for (size_t i = 0; i < bits / 64; ++i) words[i] = ~uint64_t{0};
  if (bits % 64) words[bits / 64] = (uint64_t{1} << (bits % 64)) - 1;
}

inline size_t count_bits(const uint64_t* words, size_t bits) {
  size_t count = 0;
  for (size_t i = 0; i < words_for_bits(bits); ++i) count += std::popcount(words[i]);
  return count;
}

/// Writes test(i) to bit i, in whole words. The results are first stored as bytes, a loop that compilers vectorise;
/// one multiplication then packs eight of them into a byte.
template <class Test>
QUORVANE_ALWAYS_INLINE void write_bits(uint64_t* words, size_t bits, Test test) {
  constexpr size_t kStretch = 512;
  for (size_t first = 0; first < bits; first += kStretch) {
    const size_t count = bits - first < kStretch ? bits - first : kStretch;
    uint8_t flags[kStretch];
    if (count % 64) std::memset(flags + count / 64 * 64, 0, 64);
    for (size_t i = 0; i < count; ++i) flags[i] = static_cast<bool>(test(first + i));
    for (size_t word = 0; word < words_for_bits(count); ++word) {
      uint64_t eights[8], packed = 0;
      std::memcpy(eights, flags + word * 64, 64);
      for (int i = 0; i < 8; ++i) packed |= eights[i] * 0x0102040810204080 >> 56 << 8 * i;
      words[first / 64 + word] = packed;
    }
  }
}

/// Calls visit(i) for every set bit, in ascending order.
template <class Visit>
void for_each_set_bit(const uint64_t* words, size_t bits, Visit&& visit) {
  for (size_t i = 0; i < words_for_bits(bits); ++i)
    for (uint64_t word = words[i]; word; word &= word - 1) visit(i * 64 + std::countr_zero(word));
}

}  // namespace quorvane
