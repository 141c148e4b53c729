// Prepares the filter: the terms of the lower bound. vector_filter_avx2.cpp evaluates it.

#include "compute/vector_filter.h"

#include <arrow/buffer.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <numeric>

#include "base/assert.h"
#include "base/numbers.h"
#include "compute/turbo_quant.h"
#include "compute/vector_sketch.h"

namespace quorvane {
namespace {

constexpr float kLargestCode = 128;

/// More than underflow can take away from any score or bound.
constexpr float kUnderflow = 0x1p-100f;

/// Bounds the rounding errors of an exact score and of its lower bound, relative to the squared lengths involved.
/// Sums in float32 lose at most 2^-24 with each term, and no formula for a score has eight terms for each dimension.
float rounding_slack(size_t dimension) { return (dimension + 32) * 0x1p-21f; }

/// Adds in doubles, in which the squares of tiny floats do not underflow.
double inner_product(std::span<const float> a, std::span<const float> b) {
  return std::transform_reduce(a.begin(), a.end(), b.begin(), 0.0, std::plus(), std::multiplies<double>());
}

}  // namespace

VectorFilter::Codes VectorFilter::codes_of(const VectorBlock& block) {
  const Codes stored{.rows = block.data, .width = block.width, .count = block.dimension};
  auto with_levels = [&](std::span<const float> levels, size_t count, float unit) {
    Codes codes = stored;
    codes.bits = std::countr_zero(levels.size());
    codes.count = count;
    codes.scale_factor = unit * levels.back() / 127;
    for (size_t i = 0; i < levels.size(); ++i) {
      const float exact = levels[i] / levels.back() * 127;
      codes.levels[i] = static_cast<int8_t>(std::round(exact));
      codes.rounding = std::max(codes.rounding, std::abs(exact - codes.levels[i]));
    }
    return codes;
  };
  const size_t rotated = std::bit_ceil(stored.count);
  const float per_rotated = 1 / std::sqrt(static_cast<float>(rotated));
  switch (block.codec) {
    case VectorCodec::float32:
    case VectorCodec::float16:
    case VectorCodec::bfloat16:
      return {.rows = std::string_view(*block.sketch->centered_rows),
              .width = vector_row_byte_width(VectorCodec::int8, block.dimension),
              .count = block.dimension,
              .rounding = 0.5};
    case VectorCodec::int8:
      return stored;
    case VectorCodec::uint8:
      return {.rows = block.data, .width = block.width, .head = 2 * sizeof(float), .count = block.dimension};
    case VectorCodec::bit1:
      return with_levels(std::array{-1.0f, 1.0f}, block.dimension, 1);
    case VectorCodec::turbo_quant2:
      return with_levels(kTurboQuantLevels<2>, rotated, per_rotated);
    case VectorCodec::turbo_quant3:
      return with_levels(kTurboQuantLevels<3>, rotated, per_rotated);
    case VectorCodec::turbo_quant4:
      return with_levels(kTurboQuantLevels<4>, rotated, per_rotated);
  }
  unreachable();
}

VectorFilter::VectorFilter(const VectorBlock& block, std::span<const PreparedQuery> queries,
                           std::span<const QuantizedQuery> quantized)
    : block_(block),
      metric_(queries.front().metric),
      codes_(codes_of(block)),
      registers_(divide_up(codes_.count, CodeRegister::kLanes)) {
  QV_ASSERT(supports(metric_) && block.sketch->dimension == block.dimension);
  query_codes_.reserve(queries.size() * registers_);
  for (size_t i = 0; i < queries.size(); ++i)
    add_query(queries[i], quantized.empty() ? queries[i].values : quantized[i].rounded_values());
}

/// Rotates a query as the rows were rotated. A Euclidean one also moves with the center, which keeps all distances.
std::vector<float> VectorFilter::in_domain_of_codes(std::vector<float> values) const {
  if (stores_floats(block_.codec) && is_euclidean(metric_))
    std::ranges::transform(values, block_.sketch->center, values.begin(), std::minus());
  if (block_.codec >= VectorCodec::turbo_quant2) {
    flip_signs(values);
    values.resize(codes_.count);
    fast_walsh_hadamard(values);
  }
  return values;
}

/// Rounds the values to as many bits as keep every product with a row below 2^31, and returns the unit of the codes.
float VectorFilter::add_query_codes(std::span<const float> values) {
  float largest = 0, sum = 0;
  for (float value : values) {
    largest = std::max(largest, std::abs(value));
    sum += std::abs(value);
  }
  // Rounding at most doubles a magnitude.
  const float unit = std::max({largest / 32'000, sum * kLargestCode / 1e9f, 0x1p-60f});
  query_codes_.resize(query_codes_.size() + registers_);
  CodeRegister* codes = &query_codes_[query_codes_.size() - registers_];
  for (size_t i = 0; i < values.size(); ++i) {
    const float exact = values[i] / unit;
    codes[i / CodeRegister::kLanes].lanes[i % CodeRegister::kLanes] =
        static_cast<int16_t>(exact + std::copysign(0.5f, exact));
  }
  return unit;
}

/// `values` are those of the query as the exact score multiplies them with the codes.
void VectorFilter::add_query(const PreparedQuery& query, std::vector<float> values) {
  if (query.norm_sq > kMaxFilteredSquaredLength || (is_cosine(metric_) && query.norm_sq < kMinCosineSquaredLength)) {
    add_query_codes({});
    return query_terms_.push_back({.constant = NAN});  // No comparison with NaN drops a row.
  }
  values = in_domain_of_codes(std::move(values));
  const float unit = add_query_codes(values);
  const float slack = rounding_slack(codes_.count);
  const double squares = inner_product(values, values), length = std::sqrt(squares);

  double along_direction = 0;
  if (block_.codec == VectorCodec::uint8)
    along_direction = std::accumulate(query.values.begin(), query.values.end(), 0.0);
  if (stores_floats(block_.codec) && !is_euclidean(metric_))
    along_direction = inner_product(values, block_.sketch->center);
  // By Cauchy-Schwarz: the query times the error of the row's codes, plus those codes times the error of the query's.
  const double row_error = std::sqrt(codes_.count) * (codes_.rounding + kLargestCode * slack);
  const float error = length * row_error + kLargestCode * codes_.count * unit / 2;

  auto add_terms = [&](float constant, float per_length, float per_inner_product) {
    query_terms_.push_back({.constant = constant - kUnderflow,
                            .per_length = per_length,
                            .per_offset = static_cast<float>(per_inner_product * along_direction),
                            .per_product = per_inner_product * unit,
                            .per_scale = per_inner_product * error});
  };
  if (is_euclidean(metric_))  // |q|² + |x|² - 2 q·x, where a row's `length` is |x|².
    add_terms((stores_floats(block_.codec) ? squares : query.norm_sq) * (1 - slack), 1 - slack, 2);
  else if (is_cosine(metric_))  // -q·x / (|q| |x|), where a row's `scale` and `offset` are divided by |x|.
    add_terms((metric_ == VectorMetric::cosine_distance ? 1 : 0) - slack, 0, query.inv_norm);
  else  // -q·x, where a row's `length` is |x|, or a little less if its square has underflowed.
    add_terms(-slack * length * 0x1p-60, -slack * length, 1);
}

}  // namespace quorvane
