// Bitmaps as 64-bit words, lowest bit first. Bits behind the last one in use are 0.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>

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

/// Calls visit(i) for every set bit, in ascending order.
template <class Visit>
void for_each_set_bit(const uint64_t* words, size_t bits, Visit&& visit) {
  for (size_t i = 0; i < words_for_bits(bits); ++i)
    for (uint64_t word = words[i]; word; word &= word - 1) visit(i * 64 + std::countr_zero(word));
}

}  // namespace quorvane
