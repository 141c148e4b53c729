#include "compute/vector_sketch.h"

#include <algorithm>
#include <cmath>

#include "base/bits.h"
#include "base/numbers.h"
#include "base/parallel.h"
#include "compute/vector_distance.h"

namespace quorvane {
namespace {

constexpr uint32_t kRowsPerTask = 512;

/// Any center gives right results, so a sample of about this many rows is enough.
constexpr uint32_t kSampledRows = 128;

/// Decodes a candidate and returns its squared length, or NaN if the filter cannot bound the row.
float decode_candidate(const VectorBlock& block, uint32_t row, std::span<float> out) {
  const char* stored = get_bit(block.candidates, row) ? block.vector(row) : nullptr;
  if (!stored) return NAN;
  decode_vector(block.codec, stored, out);
  const float length = squared_length(out);
  return length <= kMaxFilteredSquaredLength ? length : NAN;
}

std::vector<float> sample_mean(const VectorBlock& block) {
  std::vector<float> mean(block.dimension), values(block.dimension);
  uint32_t sampled = 0;
  for (uint64_t row = 0; row < block.count; row += divide_up(block.count, kSampledRows)) {
    if (std::isnan(decode_candidate(block, row, values))) continue;
    std::ranges::transform(mean, values, mean.begin(), std::plus());
    ++sampled;
  }
  for (float& sum : mean) sum /= std::max(sampled, 1u);
  return mean;
}

}  // namespace

VectorSketch::VectorSketch(const VectorBlock& block, CallContext& context)
    : dimension(block.dimension), squared_lengths(block.count) {
  const uint64_t width = vector_row_byte_width(VectorCodec::int8, dimension);
  if (stores_floats(block.codec)) {
    center = sample_mean(block);
    centered_squared_lengths.resize(block.count);
    centered_rows = allocate_buffer(block.count * width);
  }
  parallel_for(context, divide_up(block.count, kRowsPerTask), [&](size_t task) {
    std::vector<float> values(dimension);
    for (size_t row = task * kRowsPerTask; row < std::min<size_t>(block.count, (task + 1) * kRowsPerTask); ++row) {
      squared_lengths[row] = decode_candidate(block, row, values);
      if (!centered_rows) continue;
      const bool is_bounded = !std::isnan(squared_lengths[row]);
      if (!is_bounded) values = center;
      std::ranges::transform(values, center, values.begin(), std::minus());
      centered_squared_lengths[row] = is_bounded ? squared_length(values) : NAN;
      encode_vector(VectorCodec::int8, values, static_cast<char*>(writable_bytes(centered_rows)) + row * width);
    }
  });
}

uint64_t VectorSketch::bytes_for(const VectorBlock& block) {
  const uint64_t centered = vector_row_byte_width(VectorCodec::int8, block.dimension) + sizeof(float);
  return block.count * (sizeof(float) + (stores_floats(block.codec) ? centered : 0));
}

}  // namespace quorvane
