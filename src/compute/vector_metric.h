// The metrics of vector search, and queries in the form in which every search takes them.
//
// A search ranks rows by a score, where smaller is nearer, and reports a distance that follows from the score:
//
//   metric                   score                          reported by searches   SQL function
//   euclidean                squared distance               its square root        its square root
//   inner_product            negated inner product          the score              inner product
//   negative_inner_product   negated inner product          the score              the score
//   cosine_similarity        negated similarity             similarity             similarity
//   cosine_distance          1 - similarity, within [0, 2]  the score              the score
//   the others               the distance                   the score              the score
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

namespace quorvane {

enum class VectorMetric : uint8_t {
  euclidean,
  squared_euclidean,
  manhattan,
  chebyshev,
  inner_product,
  negative_inner_product,
  cosine_similarity,
  cosine_distance,
};

constexpr bool is_euclidean(VectorMetric metric) {
  return metric == VectorMetric::euclidean || metric == VectorMetric::squared_euclidean;
}

constexpr bool is_cosine(VectorMetric metric) {
  return metric == VectorMetric::cosine_similarity || metric == VectorMetric::cosine_distance;
}

/// Finds the metric that a keyword such as "l2" or "cosine" names, in any letter case.
std::optional<VectorMetric> parse_vector_metric(std::string_view keyword);

/// Turns a score into the distance that a search reports.
float reported_distance(VectorMetric, float score);

/// How a search scores the rows of a quantized column.
enum class Scoring {
  decoded,    // By the distance to the decoded vector.
  quantized,  // The same, except where quantized_query.h has a cheaper estimate from the stored codes.
};

struct PreparedQuery {
  PreparedQuery(std::vector<float> values, VectorMetric);

  std::vector<float> values;
  VectorMetric metric;
  float norm_sq = -0.0f;  // The squares of the values, added in index order.
  float inv_norm = 0;     // 1 / sqrt(norm_sq) for the cosine metrics, unless the norm is 0.
};

/// Tells whether a search accepts these query values: there are some, and all are finite.
bool is_searchable(std::span<const float>);

/// Reads packed little-endian floats at any alignment. Bytes after the last whole float are ignored.
std::vector<float> f32s_from_le_bytes(std::string_view);

}  // namespace quorvane
