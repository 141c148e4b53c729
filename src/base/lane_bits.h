// Bitmaps from comparisons of numbers, at the speed of memory.
#pragma once

#include <type_traits>

#include "base/bits.h"

namespace quorvane {

/// Does what `write_bits` does, for a branch-free test of numbers of type T. Each lane of a vector register collects
/// bits in a word as wide as its number, so nothing has to be narrowed. It calls prefetch(i) before the 64 tests from i
/// on. That function must be always_inline: GCC drops a call that does nothing but prefetch.
template <class T, class Test, class Prefetch>
QUORVANE_ALWAYS_INLINE void write_lane_bits(uint64_t* words, size_t bits, Test test, Prefetch prefetch) {
  using Word = std::conditional_t<sizeof(T) == 4, uint32_t, uint64_t>;
  constexpr Word kWordBits = 8 * sizeof(Word);
  size_t first = 0;
  for (; first + 64 <= bits; first += 64) {
    prefetch(first);
    uint64_t marks = 0;
    for (size_t shift = 0; shift < 64; shift += kWordBits) {
      Word word = 0;
      for (Word i = 0; i < kWordBits; ++i) word |= Word{test(first + shift + i)} << i;
      marks |= uint64_t{word} << shift;
    }
    words[first / 64] = marks;
  }
  write_bits(words + first / 64, bits - first, [&](size_t i) { return test(first + i); });
}

}  // namespace quorvane
