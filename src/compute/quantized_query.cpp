#include "compute/quantized_query.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <numeric>

#include "base/assert.h"
#include "base/bits.h"
#include "base/numbers.h"
#include "base/platform.h"
#include "base/prefetch.h"

namespace quorvane {
namespace {

constexpr size_t kFewestEstimatedDimensions = 64;

struct CodeSums {
  int64_t codes = 0;
  int64_t squares = 0;
  int64_t products = 0;
};

/// Sums signed codes, their squares and their products with the query. A `flip` of 0x80 centers unsigned codes.
QUORVANE_HOT_LOOP CodeSums sum_codes(const char* bytes, uint8_t flip, std::span<const int8_t> query) {
  constexpr size_t kStretch = 1 << 16;  // So many products fit into 32 bits, in which the loop vectorises.
  CodeSums sums;
  for (size_t first = 0; first < query.size(); first += kStretch) {
    int32_t codes = 0, squares = 0, products = 0;
    for (size_t i = first; i < std::min(query.size(), first + kStretch); ++i) {
      const auto code = static_cast<int8_t>(bytes[i] ^ flip);
      codes += code;
      squares += code * code;
      products += code * query[i];
    }
    sums = {sums.codes + codes, sums.squares + squares, sums.products + products};
  }
  return sums;
}

QUORVANE_ALWAYS_INLINE uint32_t bit1_hamming_distance(std::span<const uint8_t> sign_bits, const char* row) {
  const char* signs = row + sizeof(float);
  const auto* query = reinterpret_cast<const char*>(sign_bits.data());
  uint32_t distance = 0;
  size_t i = 0;
  for (; i + 8 <= sign_bits.size(); i += 8)
    distance += std::popcount(load<uint64_t>(signs + i) ^ load<uint64_t>(query + i));
  for (; i < sign_bits.size(); ++i) distance += std::popcount<uint8_t>(signs[i] ^ query[i]);
  return distance;
}

/// Clamps an estimate that rounding has made negative. The NaN of an overflow stays, so that its row ranks last.
float at_least_zero(float estimate) { return estimate < 0 ? 0 : estimate; }

}  // namespace

bool QuantizedQuery::applies(VectorCodec codec, const PreparedQuery& query) {
  const bool has_bytes = codec == VectorCodec::int8 || codec == VectorCodec::uint8;
  return is_euclidean(query.metric) &&
         (codec == VectorCodec::bit1 || (has_bytes && query.values.size() >= kFewestEstimatedDimensions));
}

QuantizedQuery::QuantizedQuery(VectorCodec codec, const PreparedQuery& query)
    : codec_(codec), dimension_(query.values.size()), sum_of_squares_(query.norm_sq) {
  QV_ASSERT(applies(codec, query));
  if (codec == VectorCodec::bit1)
    tabulate_signs(query.values);
  else
    round_to_bytes(query.values);
}

void QuantizedQuery::round_to_bytes(std::span<const float> values) {
  for (float value : values) q8_scale_ = std::max(q8_scale_, std::abs(value) / 127);
  for (float value : values)
    q8_.push_back(q8_scale_ == 0 ? 0 : static_cast<int8_t>(std::clamp(std::round(value / q8_scale_), -127.0f, 127.0f)));
  sum_ = static_cast<float>(std::accumulate(values.begin(), values.end(), 0.0));
}

void QuantizedQuery::tabulate_signs(std::span<const float> values) {
  sign_bits_.resize(divide_up(dimension_, 8));
  sign_lut_.resize(sign_bits_.size() * 256);
  for (size_t i = 0; i < sign_bits_.size() * 8; ++i) {
    const float value = i < dimension_ ? values[i] : 0;
    const size_t bit = size_t{1} << i % 8;
    if (i < dimension_ && value >= 0) sign_bits_[i / 8] |= bit;
    // Each bit doubles the part of its byte's table that is filled.
    float* table = &sign_lut_[i / 8 * 256];
    for (size_t lower_bits = 0; lower_bits < bit; ++lower_bits) {
      table[bit | lower_bits] = table[lower_bits] + value;
      table[lower_bits] -= value;
    }
  }
}

std::vector<float> QuantizedQuery::rounded_values() const {
  std::vector<float> values(dimension_);
  std::ranges::transform(q8_, values.begin(), [&](int8_t code) { return q8_scale_ * code; });
  return values;
}

float QuantizedQuery::score(const char* row) const {
  if (codec_ == VectorCodec::int8) {
    const float scale = load<float>(row);
    const CodeSums sums = sum_codes(row + 4, 0, q8_);
    return at_least_zero(sum_of_squares_ + scale * scale * sums.squares - q8_scale_ * (scale + scale) * sums.products);
  }
  QV_ASSERT(codec_ == VectorCodec::uint8);
  const float scale = load<float>(row + 4), middle = load<float>(row) + 128 * scale;
  const CodeSums sums = sum_codes(row + 8, 0x80, q8_);
  const float squares =
      scale * scale * sums.squares + (middle * (middle * dimension_) + scale * (middle + middle) * sums.codes);
  const float product = sum_ * middle + q8_scale_ * scale * sums.products;
  return at_least_zero((sum_of_squares_ + squares) - (product + product));
}

float QuantizedQuery::bit1_score(const char* row) const {
  const float scale = load<float>(row);
  float product = -0.0f;
  for (size_t i = 0; i < sign_bits_.size(); ++i) product += sign_lut_[i * 256 + load<uint8_t>(row + 4 + i)];
  return at_least_zero((sum_of_squares_ + scale * scale * dimension_) - (scale * product + scale * product));
}

void QuantizedQuery::for_each_pooled(const VectorBlock& block, std::span<const uint32_t> rows, uint64_t k,
                                     FunctionRef<void(uint32_t, float)> offer) const {
  QV_ASSERT(codec_ == VectorCodec::bit1 && rows.size() <= kBucketPoolRows);
  std::array<uint32_t, kBucketPoolRows> distances;
  std::vector<uint16_t> bucket_sizes(sign_bits_.size() * 8 + 1);
  for (size_t i = 0; i < rows.size(); ++i) {
    const char* row = block.data.data() + rows[i] * block.width;
    prefetch_ahead(row);
    distances[i] = bit1_hamming_distance(sign_bits_, row);
    ++bucket_sizes[distances[i]];
  }

  // The pool takes whole buckets from the nearest on, and the earliest rows of the last one.
  const bool rescores = dimension_ >= kFewestEstimatedDimensions;
  k = std::min<uint64_t>(k, rows.size());
  uint64_t room = std::min<uint64_t>(rescores ? std::max<uint64_t>(64, 8 * k) : k, rows.size());
  uint32_t last_bucket = 0;
  while (bucket_sizes[last_bucket] < room) room -= bucket_sizes[last_bucket++];

  std::array<uint64_t, words_for_bits(kBucketPoolRows)> pooled;
  write_bits(pooled.data(), rows.size(), [&](size_t i) { return distances[i] <= last_bucket; });
  for_each_set_bit(pooled.data(), rows.size(), [&](size_t i) {
    if (distances[i] == last_bucket && room == 0) return;
    room -= distances[i] == last_bucket;
    offer(rows[i], rescores ? bit1_score(block.vector(rows[i])) : distances[i]);
  });
}

}  // namespace quorvane
