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

namespace quorvane {
namespace {

constexpr uint32_t kMagnitude = 0x7FFF'FFFF;
constexpr uint32_t kInfinity = 0x7F80'0000;
constexpr uint32_t kBeyondHalf = std::bit_cast<uint32_t>(65536.0f);
constexpr uint32_t kSmallestNormalHalf = std::bit_cast<uint32_t>(0x1p-14f);
constexpr uint32_t kHalfRebias = (127 - 15) << 23;

/// Returns the bits of the largest magnitude; NaN counts as above infinity.
QUORVANE_HOT_LOOP uint32_t largest_magnitude(std::span<const float> values) {
  uint32_t largest = 0;
  for (float value : values) largest = std::max(largest, std::bit_cast<uint32_t>(value) & kMagnitude);
  return largest;
}

/// Computes `condition ? a : b` in a form that the compiler vectorises although floats may trap.
QUORVANE_ALWAYS_INLINE uint32_t select(bool condition, uint32_t a, uint32_t b) {
  return b ^ ((a ^ b) & -static_cast<uint32_t>(condition));
}

QUORVANE_ALWAYS_INLINE uint16_t to_half(float value) {
  uint32_t bits = std::bit_cast<uint32_t>(value);
  uint32_t magnitude = bits & kMagnitude;
  auto subnormal = static_cast<int32_t>(std::bit_cast<float>(std::min(magnitude, kSmallestNormalHalf)) * 0x1p24f);
  uint32_t normal = (std::min(magnitude, kBeyondHalf) - kHalfRebias) >> 13;
  uint32_t half = select(magnitude < kSmallestNormalHalf, subnormal, normal);
  return static_cast<uint16_t>((bits >> 16 & 0x8000) | select(magnitude > kInfinity, 0x7E00, half));
}

QUORVANE_ALWAYS_INLINE float from_half(uint32_t half) {
  int32_t magnitude = half & 0x7FFF;
  uint32_t subnormal = std::bit_cast<uint32_t>(static_cast<float>(magnitude) * 0x1p-24f);
  uint32_t normal = (magnitude << 13) + select(magnitude >= 0x7C00, 2 * kHalfRebias, kHalfRebias);
  return std::bit_cast<float>((half & 0x8000) << 16 | select(magnitude < 0x400, subnormal, normal));
}

/// Rounds half away from zero into [low, high]; NaN gives `low`.
QUORVANE_ALWAYS_INLINE int32_t round_into(float value, float low, float high) {
  value = std::min(high, std::max(low, value));
  return static_cast<int32_t>(value + std::copysign(0.49999997f, value));
}

void encode_float32(std::span<const float> values, char* row) { std::memcpy(row, values.data(), values.size_bytes()); }

void decode_float32(const char* row, std::span<float> out) { std::memcpy(out.data(), row, out.size_bytes()); }

QUORVANE_HOT_LOOP void encode_float16(std::span<const float> values, char* row) {
  for (size_t i = 0; i < values.size(); ++i) store(row + 2 * i, to_half(values[i]));
}

QUORVANE_HOT_LOOP void decode_float16(const char* row, std::span<float> out) {
  for (size_t i = 0; i < out.size(); ++i) out[i] = from_half(load<uint16_t>(row + 2 * i));
}

QUORVANE_HOT_LOOP void encode_bfloat16(std::span<const float> values, char* row) {
  for (size_t i = 0; i < values.size(); ++i) {
    uint32_t bits = std::bit_cast<uint32_t>(values[i]);
    store(row + 2 * i, static_cast<uint16_t>((bits + (bits >> 16 & 1) + 0x7FFF) >> 16));
  }
}

QUORVANE_HOT_LOOP void decode_bfloat16(const char* row, std::span<float> out) {
  for (size_t i = 0; i < out.size(); ++i) out[i] = std::bit_cast<float>(uint32_t{load<uint16_t>(row + 2 * i)} << 16);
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
  for (size_t first = 0; first < count; first += 8, out += Bits) {
    size_t codes = std::min<size_t>(8, count - first);
    uint32_t packed = 0;
    for (size_t i = 0; i < codes; ++i) packed |= uint32_t{code_of(first + i)} << i * Bits;
    std::memcpy(out, &packed, divide_up(codes * Bits, 8));
  }
}

template <int Bits>
uint32_t packed_code(const char* packed, size_t i) {
  size_t first_bit = i * Bits;
  uint32_t window = load<uint8_t>(packed + first_bit / 8) | load<uint8_t>(packed + (first_bit + Bits - 1) / 8) << 8;
  return window >> first_bit % 8 & ((1 << Bits) - 1);
}

void encode_bit1(std::span<const float> values, char* row) {
  float sum = 0;
  for (float value : values) sum += std::abs(value);
  store(row, sum / static_cast<float>(values.size()));
  pack_codes<1>(values.size(), row + 4, [&](size_t i) { return values[i] >= 0; });
}

void decode_bit1(const char* row, std::span<float> out) {
  const float levels[] = {-load<float>(row), load<float>(row)};
  for (size_t i = 0; i < out.size(); ++i) out[i] = levels[packed_code<1>(row + 4, i)];
}

/// The optimal (Lloyd-Max) quantizer of the standard normal distribution with 2^Bits levels.
template <int Bits>
constexpr std::array<float, 1 << Bits> kLevels;
template <>
constexpr std::array kLevels<2> = {-1.510418f, -0.45278f, 0.45278f, 1.510418f};
template <>
constexpr std::array kLevels<3> = {-2.151946f, -1.343909f, -0.756005f, -0.245094f,
                                   0.245094f,  0.756005f,  1.343909f,  2.151946f};
template <>
constexpr std::array kLevels<4> = {-2.732589f, -2.069017f, -1.618046f, -1.256231f, -0.942341f, -0.656759f,
                                   -0.388049f, -0.128396f, 0.128396f,  0.388049f,  0.656759f,  0.942341f,
                                   1.256231f,  1.618046f,  2.069017f,  2.732589f};

/// Negates the coordinates that a fixed SplitMix64 sequence picks.
float flipped(float value, uint64_t coordinate) {
  uint64_t z = 0x5652'454C'5451'0001 + coordinate * 0x9E37'79B9'7F4A'7C15;
  z = (z ^ z >> 30) * 0xBF58'476D'1CE4'E5B9;
  z = (z ^ z >> 27) * 0x94D0'49BB'1331'11EB;
  return std::bit_cast<float>(std::bit_cast<uint32_t>(value) ^ static_cast<uint32_t>(z ^ z >> 31) << 31);
}

/// Returns the nearest level, and of two the lower.
template <int Bits>
uint32_t nearest_level(float value) {
  const auto& levels = kLevels<Bits>;
  uint32_t nearest = 0;
  for (size_t i = 1; i < levels.size(); ++i) nearest += std::abs(value - levels[i]) < std::abs(value - levels[i - 1]);
  return nearest;
}

template <int Bits>
void encode_turbo_quant(std::span<const float> values, char* row) {
  float squares = 0;
  for (float value : values) squares += value * value;
  float norm = std::sqrt(squares);
  store(row, norm);

  std::vector<float> rotated(std::bit_ceil(values.size()));
  if (squares != 0) {
    for (size_t i = 0; i < values.size(); ++i) rotated[i] = flipped(values[i] / norm, i);
    fast_walsh_hadamard(rotated);
  }
  float spread = std::sqrt(static_cast<float>(rotated.size()));
  pack_codes<Bits>(rotated.size(), row + 4, [&](size_t i) { return nearest_level<Bits>(spread * rotated[i]); });
}

template <int Bits>
void decode_turbo_quant(const char* row, std::span<float> out) {
  std::vector<float> rotated(std::bit_ceil(out.size()));
  float unit = load<float>(row) / std::sqrt(static_cast<float>(rotated.size()));
  for (size_t i = 0; i < rotated.size(); ++i) rotated[i] = unit * kLevels<Bits>[packed_code<Bits>(row + 4, i)];
  fast_walsh_hadamard(rotated);
  for (size_t i = 0; i < out.size(); ++i) out[i] = flipped(rotated[i], i);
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
  return largest_magnitude(out) < kInfinity;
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
  if (largest >= kInfinity) throw Error{ErrorKind::invalid_input, "vector values must be finite"};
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

QUORVANE_HOT_LOOP void fast_walsh_hadamard(std::span<float> values) {
  for (size_t half = 1; half < values.size(); half *= 2) {
    for (size_t block = 0; block < values.size(); block += 2 * half) {
      for (size_t i = block; i < block + half; ++i) {
        float sum = values[i] + values[i + half];
        values[i + half] = values[i] - values[i + half];
        values[i] = sum;
      }
    }
  }
  float scale = 1 / std::sqrt(static_cast<float>(values.size()));
  for (float& value : values) value *= scale;
}

uint16_t f32_to_f16_truncating(float value) { return to_half(value); }

}  // namespace quorvane
