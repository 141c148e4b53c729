// Bit packing: unsigned numbers of `width` bits each, back to back, lowest bit first.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "base/bytes.h"

namespace quorvane {

/// The padding that must exist behind packed numbers. Loops read and write whole words, so they need no scalar tail.
inline constexpr size_t kSpareBytes = 16;

/// Packs value - base for each value. The width is at most 56.
void pack_bits(std::span<const int64_t> values, int64_t base, unsigned width, char* out);

/// Returns one number. The width is at most 63.
inline uint64_t unpack_one(const char* packed, unsigned width, uint64_t position) {
  uint64_t bit = position * width;
  uint64_t word = width <= 56 ? load<uint64_t>(packed + bit / 8) >> bit % 8
                              : static_cast<uint64_t>(load<__uint128_t>(packed + bit / 8) >> bit % 8);
  return word & ((uint64_t{1} << width) - 1);
}

/// Unpacks the numbers from the `first` on. The width is at most 32.
void unpack_bits(const char* packed, unsigned width, uint64_t first, std::span<uint32_t> out);

/// Does the same for any width, and adds `base`, wrapping around.
void unpack_bits(const char* packed, unsigned width, uint64_t first, int64_t base, std::span<int64_t> out);

}  // namespace quorvane
