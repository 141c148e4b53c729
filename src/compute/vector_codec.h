// Vector quantization: the encodings of d float32 numbers as a row of bytes.
// The bytes are the same on every machine.
//
//   float32        d floats
//   float16        d IEEE half floats, truncated towards zero
//   bfloat16       d upper halves of floats, rounded to even
//   int8           f32 scale, d signed bytes: x = scale * code
//   uint8          f32 minimum, f32 scale, d bytes: x = minimum + scale * code
//   bit1           f32 mean magnitude, d bits: set for x >= 0
//   turbo_quant    f32 norm, p codes of 2, 3 or 4 bits, where p is d rounded up to a power of two.
//                  A code is the nearest level of a codebook, after fixed sign flips and a Walsh-Hadamard transform
//                  of the unit vector.
//
// Bits are packed lowest first.
#pragma once

#include <cstdint>
#include <span>

namespace quorvane {

enum class VectorCodec : uint8_t {
  float32,
  float16,
  bfloat16,
  int8,
  uint8,
  bit1,
  turbo_quant2,
  turbo_quant3,
  turbo_quant4,
};

/// Tells whether the rows of the codec are plain floats of some width, with no scale before them.
constexpr bool stores_floats(VectorCodec codec) {
  return codec == VectorCodec::float32 || codec == VectorCodec::float16 || codec == VectorCodec::bfloat16;
}

/// Returns the bytes of one row. Throws for TurboQuant with the dimension 0.
uint64_t vector_row_byte_width(VectorCodec, uint32_t dimension);

/// Writes one row, which need not be aligned. Every codec but float32 refuses what it could not give back as finite
/// numbers: NaN, infinities, and magnitudes beyond its range.
void encode_vector(VectorCodec, std::span<const float> values, char* row);

/// Decodes one row of the width that the dimension `out.size()` has. The two float codecs give whatever is stored;
/// the others throw if a number isn't finite.
void decode_vector(VectorCodec, const char* row, std::span<float> out);

}  // namespace quorvane
