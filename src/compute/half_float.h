// Widens the two 16-bit float formats to float32. The conversions are branch-free, so loops over them vectorise.
#pragma once

#include <bit>
#include <cstdint>

#include "base/platform.h"

namespace quorvane {

// The bits of float32 numbers.
inline constexpr uint32_t kMagnitudeBits = 0x7FFF'FFFF;
inline constexpr uint32_t kInfinityBits = 0x7F80'0000;
inline constexpr uint32_t kHalfRebias = (127 - 15) << 23;

/// Computes `condition ? a : b` in a form that the compiler vectorises although floats may trap.
QUORVANE_ALWAYS_INLINE uint32_t select_bits(bool condition, uint32_t a, uint32_t b) {
  return b ^ ((a ^ b) & -static_cast<uint32_t>(condition));
}

QUORVANE_ALWAYS_INLINE float half_to_f32(uint32_t half) {
  int32_t magnitude = half & 0x7FFF;
  uint32_t subnormal = std::bit_cast<uint32_t>(static_cast<float>(magnitude) * 0x1p-24f);
  uint32_t normal = (magnitude << 13) + select_bits(magnitude >= 0x7C00, 2 * kHalfRebias, kHalfRebias);
  return std::bit_cast<float>((half & 0x8000) << 16 | select_bits(magnitude < 0x400, subnormal, normal));
}

QUORVANE_ALWAYS_INLINE float bfloat16_to_f32(uint32_t upper_half) { return std::bit_cast<float>(upper_half << 16); }

}  // namespace quorvane
