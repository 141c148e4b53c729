#include "compute/turbo_quant.h"

#include <bit>
#include <cmath>
#include <cstdint>

#include "base/platform.h"

namespace quorvane {
namespace {

/// Returns the sign bit of a float if the coordinate is negated, else 0.
constexpr uint32_t flip_of(uint64_t coordinate) {
  uint64_t z = 0x5652'454C'5451'0001 + coordinate * 0x9E37'79B9'7F4A'7C15;
  z = (z ^ z >> 30) * 0xBF58'476D'1CE4'E5B9;
  z = (z ^ z >> 27) * 0x94D0'49BB'1331'11EB;
  return static_cast<uint32_t>(z ^ z >> 31) << 31;
}

/// The flips for the dimensions of common embeddings, which are quicker to read than to compute.
constexpr auto kFirstFlips = [] {
  std::array<uint32_t, 4096> flips;
  for (size_t i = 0; i < flips.size(); ++i) flips[i] = flip_of(i);
  return flips;
}();

/// One stage of the transform: sums and differences of the values that are `half` apart.
QUORVANE_ALWAYS_INLINE void butterflies(std::span<float> values, size_t half) {
  for (size_t block = 0; block + 2 * half <= values.size(); block += 2 * half) {
    for (size_t i = 0; i < half; ++i) {
      const float first = values[block + i], second = values[block + i + half];
      values[block + i] = first + second;
      values[block + i + half] = first - second;
    }
  }
}

}  // namespace

QUORVANE_HOT_LOOP void flip_signs(std::span<float> values) {
  auto flip = [&](size_t i, uint32_t sign) {
    values[i] = std::bit_cast<float>(std::bit_cast<uint32_t>(values[i]) ^ sign);
  };
  for (size_t i = 0; i < std::min(values.size(), kFirstFlips.size()); ++i) flip(i, kFirstFlips[i]);
  for (size_t i = kFirstFlips.size(); i < values.size(); ++i) flip(i, flip_of(i));
}

QUORVANE_HOT_LOOP void fast_walsh_hadamard(std::span<float> values) {
  // The stages within one SIMD register vectorise only if the compiler knows their stride.
  butterflies(values, 1);
  butterflies(values, 2);
  butterflies(values, 4);
  butterflies(values, 8);
  for (size_t half = 16; half < values.size(); half *= 2) butterflies(values, half);
  const float scale = 1 / std::sqrt(static_cast<float>(values.size()));
  for (float& value : values) value *= scale;
}

}  // namespace quorvane
