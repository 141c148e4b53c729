// AND and OR, with three truth values. Operands run from the left, each on the rows still undecided.
#pragma once

#include <vector>

#include "query/expressions/bound_expr.h"

namespace quorvane {

/// Joins conditions with AND; none gives the constant true.
BoundPtr make_and(std::vector<BoundPtr>);

/// Joins conditions with OR; none gives the constant false.
BoundPtr make_or(std::vector<BoundPtr>);

/// Returns the conditions whose AND this one is, in order; just itself if it is no AND.
std::vector<BoundPtr> conjuncts(const BoundPtr&);

}  // namespace quorvane
