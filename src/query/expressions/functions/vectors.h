// A vector column that has never held a vector has no dimension, and so no list type: it is read as text, all NULL.
// The vector functions must nevertheless accept it, so its leaf tells it apart from a column of text.
#pragma once

#include "data/schema.h"
#include "query/expressions/bound_expr.h"

namespace quorvane {

inline bool is_dimensionless_vector(const Column& column) { return is_vector(column.type) && column.dimension == 0; }

/// `make_column` for such a column.
BoundPtr make_dimensionless_vector_column(int number);

}  // namespace quorvane
