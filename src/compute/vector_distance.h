// The exact distance kernels, in float32. Their order of summation is fixed, so a query and a row have the same score
// on every machine, in every search and in the SQL functions.
#pragma once

#include "compute/vector_codec.h"
#include "compute/vector_metric.h"

namespace quorvane {

/// Returns the score of a row with as many floats as the query has. The row need not be aligned.
float search_score(const PreparedQuery&, const void* row, VectorCodec = VectorCodec::float32);

/// Returns the value of the metric's SQL function for a row of float32 numbers.
float row_distance(const PreparedQuery&, const void* row);

float squared_length(std::span<const float>);

}  // namespace quorvane
