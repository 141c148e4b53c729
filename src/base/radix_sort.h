// A radix sort of 64-bit words that carry a key in their upper bits and an ascending row number in their lower bits.
#pragma once

#include <cstdint>
#include <span>

#include "base/call_context.h"

namespace quorvane {

/// Sorts the words. They must be equal from `high_bit` up, and ascend in their bits below `low_bit`;
/// only the bits in between are examined. `spare` is scratch space of the same length. Large inputs are sorted in
/// parallel.
void radix_sort(std::span<uint64_t> words, uint64_t* spare, int low_bit, int high_bit, CallContext&);

/// Calls visit(begin, end) for each run of two or more neighbours that are equal from `bit` up.
template <class Visit>
void for_each_equal_run(std::span<const uint64_t> words, int bit, Visit&& visit) {
  for (size_t end = 1; end < words.size(); ++end) {
    const size_t begin = end - 1;
    const uint64_t first = words[begin];
    while (end < words.size() && (words[end] ^ first) >> bit == 0) ++end;
    if (end - begin > 1) visit(begin, end);
  }
}

}  // namespace quorvane
