#include "compute/vector_distance.h"

#include <algorithm>
#include <cmath>

#include "base/assert.h"
#include "base/bytes.h"
#include "base/platform.h"
#include "compute/half_float.h"

namespace quorvane {
namespace {

constexpr size_t kLanes = 16;

/// A row of floats as it is stored. Its elements are widened in registers.
template <VectorCodec kCodec>
struct StoredRow {
  const char* bytes;

  QUORVANE_ALWAYS_INLINE float operator[](size_t i) const {
    if constexpr (kCodec == VectorCodec::float16) return half_to_f32(load<uint16_t>(bytes + 2 * i));
    if constexpr (kCodec == VectorCodec::bfloat16) return bfloat16_to_f32(load<uint16_t>(bytes + 2 * i));
    return load<float>(bytes + 4 * i);
  }
};

template <class Row>
struct Differences {
  Row row;
  const float* query;

  QUORVANE_ALWAYS_INLINE float operator[](size_t i) const { return row[i] - query[i]; }
};

/// Adds up x[i] * y[i]: whole blocks with fused multiply-adds in 16 lanes, then the lanes in pairs, then the rest.
template <class X, class Y>
QUORVANE_ALWAYS_INLINE float sum_of_products(X x, Y y, size_t count) {
  float lanes[kLanes] = {};
  size_t i = 0;
  for (; i + kLanes <= count; i += kLanes) {
#pragma GCC unroll 1  // Unrolled, the loop would no longer be vectorised.
    for (size_t lane = 0; lane < kLanes; ++lane) lanes[lane] = __builtin_fmaf(x[i + lane], y[i + lane], lanes[lane]);
  }
  float quarters[4];
  for (size_t j = 0; j < 4; ++j) quarters[j] = (lanes[j] + lanes[j + 4]) + (lanes[j + 8] + lanes[j + 12]);
  float sum = (quarters[0] + quarters[1]) + (quarters[2] + quarters[3]);
  for (; i < count; ++i) sum += x[i] * y[i];
  return sum;
}

/// Adds up |x[i]|: each group of four in a block goes to a sum of its own, then come those sums, then the rest.
template <class X>
QUORVANE_ALWAYS_INLINE float sum_of_magnitudes(X x, size_t count) {
  float sums[4] = {};
  size_t i = 0;
  for (; i + kLanes <= count; i += kLanes) {
    float block[kLanes];
#pragma GCC unroll 1
    for (size_t lane = 0; lane < kLanes; ++lane) block[lane] = std::abs(x[i + lane]);
    for (size_t j = 0; j < 4; ++j) sums[j] += block[4 * j] + block[4 * j + 1] + block[4 * j + 2] + block[4 * j + 3];
  }
  float sum = sums[0] + sums[1] + sums[2] + sums[3];
  for (; i < count; ++i) sum += std::abs(x[i]);
  return sum;
}

/// Returns the largest |x[i]| that is not NaN. Magnitudes order as their bits do, and integer maxima vectorise.
template <class X>
QUORVANE_ALWAYS_INLINE float largest_magnitude(X x, size_t count) {
  uint32_t largest = 0;
  for (size_t i = 0; i < count; ++i) {
    const uint32_t magnitude = std::bit_cast<uint32_t>(x[i]) & kMagnitudeBits;
    largest = std::max(largest, select_bits(magnitude > kInfinityBits, 0, magnitude));
  }
  return std::bit_cast<float>(largest);
}

/// Returns 1 / sqrt(x), refined by one Newton-Raphson step. Processors' own estimates differ, so none is used.
QUORVANE_ALWAYS_INLINE float reciprocal_root(float x) {
  const float estimate = 1 / std::sqrt(x);
  return estimate * (__builtin_fmaf(-(x * estimate), estimate, 3) / 2);
}

template <class Row>
QUORVANE_ALWAYS_INLINE float similarity(const PreparedQuery& query, Row row) {
  const float squares = sum_of_products(row, row, query.values.size());
  if (query.inv_norm == 0 || squares == 0) return 0;
  return query.inv_norm * (sum_of_products(query.values.data(), row, query.values.size()) * reciprocal_root(squares));
}

template <VectorCodec kCodec>
QUORVANE_HOT_LOOP float score_of(const PreparedQuery& query, const void* bytes) {
  const StoredRow<kCodec> row{static_cast<const char*>(bytes)};
  const Differences<StoredRow<kCodec>> differences{row, query.values.data()};
  const size_t count = query.values.size();
  switch (query.metric) {
    case VectorMetric::euclidean:
    case VectorMetric::squared_euclidean:
      return sum_of_products(differences, differences, count);
    case VectorMetric::manhattan:
      return sum_of_magnitudes(differences, count);
    case VectorMetric::chebyshev:
      return largest_magnitude(differences, count);
    case VectorMetric::inner_product:
    case VectorMetric::negative_inner_product:
      return -sum_of_products(query.values.data(), row, count);
    case VectorMetric::cosine_similarity:
      return -similarity(query, row);
    case VectorMetric::cosine_distance:
      return std::clamp(1 - similarity(query, row), 0.0f, 2.0f);
  }
  unreachable();
}

}  // namespace

float search_score(const PreparedQuery& query, const void* row, VectorCodec codec) {
  QV_ASSERT(stores_floats(codec));
  if (codec == VectorCodec::float32) return score_of<VectorCodec::float32>(query, row);
  if (codec == VectorCodec::float16) return score_of<VectorCodec::float16>(query, row);
  return score_of<VectorCodec::bfloat16>(query, row);
}

float row_distance(const PreparedQuery& query, const void* row) {
  const float score = search_score(query, row);
  return query.metric == VectorMetric::inner_product ? -score : reported_distance(query.metric, score);
}

QUORVANE_HOT_LOOP float squared_length(std::span<const float> values) {
  return sum_of_products(values.data(), values.data(), values.size());
}

}  // namespace quorvane
