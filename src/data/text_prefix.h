// The first eight bytes of a text as a number, padded with zeros. Where the numbers of two texts differ, the texts are
// in the same order; where they are equal, the texts must be compared in full.
#pragma once

#include <cstdint>
#include <string_view>

namespace quorvane {

/// Takes the eight bytes at the start of a text of this size, and masks those that lie behind its end.
inline uint64_t text_prefix_of_word(uint64_t word, uint64_t size) {
  return __builtin_bswap64(word) & (size < 8 ? ~(UINT64_MAX >> 8 * size) : UINT64_MAX);
}

inline uint64_t text_prefix(std::string_view text) {
  uint64_t word = 0;
  text.copy(reinterpret_cast<char*>(&word), sizeof word);
  return __builtin_bswap64(word);
}

}  // namespace quorvane
