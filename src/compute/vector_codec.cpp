#include "compute/vector_codec.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <vector>

#include "base/bytes.h"
#include "base/error.h"
#include "base/numbers.h"
#include "base/platform.h"
#include "compute/half_float.h"
#include "compute/turbo_quant.h"

namespace quorvane {
namespace {

constexpr uint32_t kBeyondHalf = std::bit_cast<uint32_t>(65536.0f);
constexpr uint32_t kSmallestNormalHalf = std::bit_cast<uint32_t>(0x1p-14f);

/// Returns the bits of the largest magnitude; NaN counts as above infinity.
QUORVANE_HOT_LOOP uint32_t largest_magnitude(std::span<const float> values) {
  uint32_t largest = 0;
  for (float value : values) largest = std::max(largest, std::bit_cast<uint32_t>(value) & kMagnitudeBits);
  return largest;
}

/// Returns the bits of the half float next towards zero; magnitudes from 65,536 on become infinite.
QUORVANE_ALWAYS_INLINE uint16_t f32_to_f16_truncating(float value) {
  uint32_t bits = std::bit_cast<uint32_t>(value);
  uint32_t magnitude = bits & kMagnitudeBits;
  auto subnormal = static_cast<int32_t>(std::bit_cast<float>(std::min(magnitude, kSmallestNormalHalf)) * 0x1p24f);
  uint32_t normal = (std::min(magnitude, kBeyondHalf) - kHalfRebias) >> 13;
  uint32_t half = select_bits(magnitude < kSmallestNormalHalf, subnormal, normal);
  return static_cast<uint16_t>((bits >> 16 & 0x8000) | select_bits(magnitude > kInfinityBits, 0x7E00, half));
}

/// Rounds half away from zero into [low, high]; NaN gives `low`.
QUORVANE_ALWAYS_INLINE int32_t round_into(float value, float low, float high) {
  value = std::min(high, std::max(low, value));
  return static_cast<int32_t>(value + std::copysign(0.49999997f, value));
}

void encode_float32(std::span<const float> values, char* row) { std::memcpy(row, values.data(), values.size_bytes()); }

void decode_float32(const char* row, std::span<float> out) { std::memcpy(out.data(), row, out.size_bytes()); }

QUORVANE_HOT_LOOP void encode_float16(std::span<const float> values, char* row) {
  for (size_t i = 0; i < values.size(); ++i) store(row + 2 * i, f32_to_f16_truncating(values[i]));
}

QUORVANE_HOT_LOOP void decode_float16(const char* row, std::span<float> out) {
  for (size_t i = 0; i < out.size(); ++i) out[i] = half_to_f32(load<uint16_t>(row + 2 * i));
}

QUORVANE_HOT_LOOP void encode_bfloat16(std::span<const float> values, char* row) {
  for (size_t i = 0; i < values.size(); ++i) {
    uint32_t bits = std::bit_cast<uint32_t>(values[i]);
    store(row + 2 * i, static_cast<uint16_t>((bits + (bits >> 16 & 1) + 0x7FFF) >> 16));
  }
}

QUORVANE_HOT_LOOP void decode_bfloat16(const char* row, std::span<float> out) {
  for (size_t i = 0; i < out.size(); ++i) out[i] = bfloat16_to_f32(load<uint16_t>(row + 2 * i));
}

QUORVANE_HOT_LOOP void encode_int8(std::span<const float> values, char* row) {
  float scale = std::bit_cast<float>(largest_magnitude(values)) / 127;
  store(row, scale);
  if (scale == 0) return void(std::memset(row + 4, 0, values.size()));
  for (size_t i = 0; i < values.size(); ++i) row[4 + i] = static_cast<char>(round_into(values[i] / scale, -127, 127));
}

QUORVANE_HOT_LOOP void decode_int8(const char* row, std::span<float> out) {
  float scale = load<float>(row);
  for (size_t i = 0; i < out.size(); ++i) out[i] = scale * static_cast<int8_t>(row[4 + i]);
}

QUORVANE_HOT_LOOP void encode_uint8(std::span<const float> values, char* row) {
  auto [low, high] = std::ranges::minmax(values);
  float scale = high == low ? 0 : (high - low) / 255;
  store(row, low);
  store(row + 4, scale);
  if (scale == 0) return void(std::memset(row + 8, 0, values.size()));
  for (size_t i = 0; i < values.size(); ++i) {
    row[8 + i] = static_cast<char>(round_into((values[i] - low) / scale, 0, 255));
  }
}

QUORVANE_HOT_LOOP void decode_uint8(const char* row, std::span<float> out) {
  float low = load<float>(row);
  float scale = load<float>(row + 4);
  for (size_t i = 0; i < out.size(); ++i) out[i] = low + scale * static_cast<uint8_t>(row[8 + i]);
}

/// Packs code_of(0) … code_of(count - 1), of `Bits` bits each. Eight codes fill whole bytes.
template <int Bits, class CodeOf>
void pack_codes(size_t count, char* out, CodeOf code_of) {
  auto pack = [&](size_t first, size_t codes) {
    uint32_t packed = 0;
    for (size_t i = 0; i < codes; ++i) packed |= uint32_t{code_of(first + i)} << i * Bits;
    std::memcpy(out + first / 8 * Bits, &packed, divide_up(codes * Bits, 8));
  };
  for (size_t first = 0; first + 8 <= count; first += 8) pack(first, 8);
  if (count % 8) pack(count / 8 * 8, count % 8);
}

/// Calls visit(i, code) for each of the codes that `pack_codes` has written.
template <int Bits, class Visit>
void unpack_codes(size_t count, const char* in, Visit visit) {
  auto unpack = [&](size_t first, size_t codes) {
    uint32_t packed = 0;
    std::memcpy(&packed, in + first / 8 * Bits, divide_up(codes * Bits, 8));
    for (size_t i = 0; i < codes; ++i) visit(first + i, packed >> i * Bits & ((1 << Bits) - 1));
  };
  for (size_t first = 0; first + 8 <= count; first += 8) unpack(first, 8);
  if (count % 8) unpack(count / 8 * 8, count % 8);
}

void encode_bit1(std::span<const float> values, char* row) {
  float sum = 0;
  for (float value : values) sum += std::abs(value);
  store(row, sum / static_cast<float>(values.size()));
  pack_codes<1>(values.size(), row + 4, [&](size_t i) { return values[i] >= 0; });
}

void decode_bit1(const char* row, std::span<float> out) {
  const float levels[] = {-load<float>(row), load<float>(row)};
  unpack_codes<1>(out.size(), row + 4, [&](size_t i, uint32_t code) { out[i] = levels[code]; });
}

/// Finds the level that is nearest to each value times `factor`, and of two the lower.
template <int Bits>
QUORVANE_HOT_LOOP void find_nearest_levels(std::span<const float> values, float factor, uint32_t* __restrict codes) {
  constexpr const auto& kLevels = kTurboQuantLevels<Bits>;
  for (size_t i = 0; i < values.size(); ++i) {
    const float value = factor * values[i];
    uint32_t nearest = 0;
#pragma GCC unroll 16
    for (size_t j = 1; j < kLevels.size(); ++j)
      nearest += std::abs(value - kLevels[j]) < std::abs(value - kLevels[j - 1]);
    codes[i] = nearest;
  }
}

template <int Bits>
void encode_turbo_quant(std::span<const float> values, char* row) {
  float squares = 0;
  for (float value : values) squares += value * value;
  float norm = std::sqrt(squares);
  store(row, norm);

  std::vector<float> rotated(std::bit_ceil(values.size()));
  if (squares != 0) {
    for (size_t i = 0; i < values.size(); ++i) rotated[i] = values[i] / norm;
    flip_signs({rotated.data(), values.size()});
    fast_walsh_hadamard(rotated);
  }
  std::vector<uint32_t> codes(rotated.size());
  find_nearest_levels<Bits>(rotated, std::sqrt(static_cast<float>(rotated.size())), codes.data());
  pack_codes<Bits>(codes.size(), row + 4, [&](size_t i) { return codes[i]; });
}

template <int Bits>
void decode_turbo_quant(const char* row, std::span<float> out) {
  std::vector<float> rotated(std::bit_ceil(out.size()));
  float unit = load<float>(row) / std::sqrt(static_cast<float>(rotated.size()));
  unpack_codes<Bits>(rotated.size(), row + 4,
                     [&](size_t i, uint32_t code) { rotated[i] = unit * kTurboQuantLevels<Bits>[code]; });
  fast_walsh_hadamard(rotated);
  std::copy_n(rotated.begin(), out.size(), out.begin());
  flip_signs(out);
}

struct CodecTraits {
  int head_bytes;
  int element_bits;
  void (*encode)(std::span<const float>, char* row);
  void (*decode)(const char* row, std::span<float>);
};

const CodecTraits& traits(VectorCodec codec) {
  static const CodecTraits kCodecs[] = {
      {0, 32, encode_float32, decode_float32},
      {0, 16, encode_float16, decode_float16},
      {0, 16, encode_bfloat16, decode_bfloat16},
      {4, 8, encode_int8, decode_int8},
      {8, 8, encode_uint8, decode_uint8},
      {4, 1, encode_bit1, decode_bit1},
      {4, 2, encode_turbo_quant<2>, decode_turbo_quant<2>},
      {4, 3, encode_turbo_quant<3>, decode_turbo_quant<3>},
      {4, 4, encode_turbo_quant<4>, decode_turbo_quant<4>},
  };
  return kCodecs[static_cast<size_t>(codec)];
}

bool decodes_to_finite(VectorCodec codec, const char* row, std::span<float> out) {
  traits(codec).decode(row, out);
  return largest_magnitude(out) < kInfinityBits;
}

}  // namespace

uint64_t vector_row_byte_width(VectorCodec codec, uint32_t dimension) {
  uint64_t elements = dimension;
  if (codec >= VectorCodec::turbo_quant2) {
    if (dimension == 0) throw Error{ErrorKind::invalid_input, "TurboQuant dimension must be greater than zero"};
    elements = std::bit_ceil(elements);
  }
  return traits(codec).head_bytes + divide_up(elements * traits(codec).element_bits, 8);
}

void encode_vector(VectorCodec codec, std::span<const float> values, char* row) {
  if (values.empty()) throw Error{ErrorKind::invalid_input, "vector dimension must be greater than zero"};
  uint32_t largest = codec == VectorCodec::float32 ? 0 : largest_magnitude(values);
  if (largest >= kInfinityBits) throw Error{ErrorKind::invalid_input, "vector values must be finite"};
  traits(codec).encode(values, row);

  // No codec overflows within the range of half floats. Beyond it, decoding the row is the only exact test.
  if (largest < kBeyondHalf) return;
  std::vector<float> decoded(values.size());
  if (decodes_to_finite(codec, row, decoded)) return;
  throw Error{ErrorKind::invalid_input, "vector value of magnitude ", double{std::bit_cast<float>(largest)},
              " is too large for this vector type; scale the vectors down or store them as FLOAT32_VECTOR"};
}

void decode_vector(VectorCodec codec, const char* row, std::span<float> out) {
  if (out.empty()) throw Error{ErrorKind::invalid_input, "invalid vector decode dimension"};
  if (codec <= VectorCodec::float16) return traits(codec).decode(row, out);
  if (!decodes_to_finite(codec, row, out)) {
    throw Error{ErrorKind::invalid_data, "decoded vector contains non-finite values"};
  }
}

}  // namespace quorvane
