// The first step of a filter-and-refine search: it drops the rows that cannot be among the best k, from integers alone.
//
// Every row is, up to a known error, `scale * codes + offset * direction`, where the codes are 8-bit integers:
//
//   column       codes                                    direction
//   floats       those of the sketch                      the sketch's center
//   int8         as stored
//   uint8        as stored, minus 128                     all ones
//   bit1         -1 and 1
//   turbo_quant  its levels, in the rotated domain
//
// The query is rounded to 16-bit integers. One integer dot product then gives the inner product of query and row, with
// an error that the Cauchy-Schwarz inequality bounds, and from that follows a lower bound of the row's exact score.
// A row is dropped only if this bound is above the threshold, so the filter never changes the hits.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "base/function_ref.h"
#include "compute/code_products.h"
#include "compute/quantized_query.h"
#include "compute/vector_block.h"
#include "compute/vector_metric.h"

namespace quorvane {

/// Below this squared length, underflow makes a cosine too inexact to be bounded.
inline constexpr float kMinCosineSquaredLength = 0x1p-60f;

/// The filter for one block and some queries of one metric. Threads may share it.
class VectorFilter {
 public:
  /// Tells whether there is a filter for the metric on this processor.
  static bool supports(VectorMetric);

  /// The block must have a sketch. If rows are scored by QuantizedQuery, `quantized` has one for each query.
  VectorFilter(const VectorBlock&, std::span<const PreparedQuery>, std::span<const QuantizedQuery> quantized);

  using Survivor = FunctionRef<void(uint32_t row, size_t query)>;

  /// Visits every pair of a row and a query whose score may be at most the query's threshold. `visit` may lower the
  /// thresholds.
  void for_each_survivor(std::span<const uint32_t> rows, const float* thresholds, Survivor visit) const;

 private:
  /// Where the codes of the rows are and what they mean.
  struct Codes {
    std::string_view rows;
    size_t width;
    size_t head = sizeof(float);  // The bytes of a row before its codes. The last four of them are the scale.
    int bits = 8;
    size_t count;
    float scale_factor = 1;
    float rounding = 0;                  // How far a code may be from the number that it stands for.
    std::array<int8_t, 16> levels = {};  // The integer for each code of fewer than 8 bits.
  };

  /// A query's share of the lower bound, which is
  /// `constant + length * per_length - offset * per_offset - scale * product * per_product - |scale| * per_scale`.
  struct QueryTerms {
    float constant;
    float per_length;
    float per_offset;
    float per_product;
    float per_scale;
  };

  template <int kBits>
  class Tile;

  static Codes codes_of(const VectorBlock&);
  std::vector<float> in_domain_of_codes(std::vector<float> values) const;
  float add_query_codes(std::span<const float>);
  void add_query(const PreparedQuery&, std::vector<float> values);

  const VectorBlock& block_;
  VectorMetric metric_;
  Codes codes_;
  size_t registers_;                       // How many the codes of one row fill.
  std::vector<CodeRegister> query_codes_;  // As many for each query, padded with zeros.
  std::vector<QueryTerms> query_terms_;
};

}  // namespace quorvane
