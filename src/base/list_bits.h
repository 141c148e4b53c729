// Turns a bitmap into the list of its set bits, eight at a time and without a branch for each.
#pragma once

#include <cstddef>
#include <cstdint>

namespace quorvane {

/// `list_set_bits` may overwrite this many elements past the end of its list.
inline constexpr size_t kListSlack = 8;

/// Writes `first + i` for every set bit i, ascending, and returns the end of the list.
uint16_t* list_set_bits(const uint64_t* words, size_t bits, uint16_t first, uint16_t* out);

}  // namespace quorvane
