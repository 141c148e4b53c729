#include "compute/vector_metric.h"

#include <unicode/locid.h>
#include <unicode/unistr.h>

#include <algorithm>
#include <cmath>
#include <string>

namespace quorvane {
namespace {

using enum VectorMetric;

constexpr std::pair<std::string_view, VectorMetric> kKeywords[] = {
    {"L2", euclidean},
    {"EUCLIDEAN", euclidean},
    {"L2_DISTANCE", euclidean},
    {"ARRAY_DISTANCE", euclidean},
    {"L2_SQUARED", squared_euclidean},
    {"SQUARED_L2", squared_euclidean},
    {"L1", manhattan},
    {"MANHATTAN", manhattan},
    {"L1_DISTANCE", manhattan},
    {"LINF", chebyshev},
    {"CHEBYSHEV", chebyshev},
    {"LINF_DISTANCE", chebyshev},
    {"DOT", inner_product},
    {"INNER_PRODUCT", inner_product},
    {"ARRAY_INNER_PRODUCT", inner_product},
    {"NEG_INNER_PRODUCT", negative_inner_product},
    {"NEGATIVE_INNER_PRODUCT", negative_inner_product},
    {"ARRAY_NEGATIVE_INNER_PRODUCT", negative_inner_product},
    {"COSINE_SIMILARITY", cosine_similarity},
    {"ARRAY_COSINE_SIMILARITY", cosine_similarity},
    {"COSINE", cosine_distance},
    {"COSINE_DISTANCE", cosine_distance},
    {"ARRAY_COSINE_DISTANCE", cosine_distance},
};

}  // namespace

std::optional<VectorMetric> parse_vector_metric(std::string_view keyword) {
  std::string upper;
  icu::UnicodeString::fromUTF8(keyword).toUpper(icu::Locale::getRoot()).toUTF8String(upper);
  for (const auto& [known, metric] : kKeywords)
    if (known == upper) return metric;
  return std::nullopt;
}

float reported_distance(VectorMetric metric, float score) {
  if (metric == euclidean) return std::sqrt(score);
  return metric == cosine_similarity ? -score : score;
}

PreparedQuery::PreparedQuery(std::vector<float> query_values, VectorMetric query_metric)
    : values(std::move(query_values)), metric(query_metric) {
  for (float value : values) norm_sq += value * value;
  if (is_cosine(metric) && norm_sq != 0) inv_norm = 1 / std::sqrt(norm_sq);
}

bool is_searchable(std::span<const float> values) {
  return !values.empty() && std::ranges::all_of(values, [](float value) { return std::isfinite(value); });
}

std::vector<float> f32s_from_le_bytes(std::string_view bytes) {
  std::vector<float> values(bytes.size() / sizeof(float));
  bytes.copy(reinterpret_cast<char*>(values.data()), values.size() * sizeof(float));
  return values;
}

}  // namespace quorvane
