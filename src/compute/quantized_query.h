// The estimates of Euclidean distances that Scoring::quantized computes on stored codes.
//
// Int8 and UInt8 rows of 64 or more dimensions are multiplied with the query rounded to 8 bits, in integers. Bit1 rows
// go through a bucket pool: of each chunk, only the rows with the smallest Hamming distances are considered. From 64
// dimensions on those are scored against the whole query through lookup tables; below, the Hamming distance is the
// score.
#pragma once

#include <span>
#include <vector>

#include "base/function_ref.h"
#include "compute/vector_block.h"
#include "compute/vector_metric.h"

namespace quorvane {

/// The stored rows of one bucket pool. The hits depend on it, so it is the same on every machine.
inline constexpr uint32_t kBucketPoolRows = 2048;

/// Everything that these estimates derive from one query. Threads may share it.
class QuantizedQuery {
 public:
  /// Tells whether the codec has an estimate for the query. Without one, the decoded vectors are scored.
  static bool applies(VectorCodec, const PreparedQuery&);

  QuantizedQuery(VectorCodec, const PreparedQuery&);

  /// Returns the score of an Int8 or UInt8 row.
  float score(const char* row) const;

  /// Returns the query as `score` sees it, after rounding.
  std::vector<float> rounded_values() const;

  /// Runs the bucket pool over the ascending rows of one Bit1 chunk, and offers those that it keeps with their scores.
  void for_each_pooled(const VectorBlock&, std::span<const uint32_t> rows, uint64_t k,
                       FunctionRef<void(uint32_t row, float score)> offer) const;

 private:
  void round_to_bytes(std::span<const float>);
  void tabulate_signs(std::span<const float>);
  float bit1_score(const char* row) const;

  VectorCodec codec_;
  size_t dimension_;
  float sum_of_squares_;

  // For Int8 and UInt8.
  std::vector<int8_t> q8_;
  float q8_scale_ = 0;
  float sum_ = 0;

  // For Bit1.
  std::vector<uint8_t> sign_bits_;
  std::vector<float> sign_lut_;  // For each byte of a row and each of its 256 values, the product with those signs.
};

}  // namespace quorvane
