// AND and OR in three-valued logic. Operands are evaluated from the left, each only on the rows still undecided.
#pragma once

#include <vector>

#include "query/expressions/bound_expr.h"

namespace quorvane {

/// Joins conditions with AND; none gives the constant true.
BoundPtr make_and(std::vector<BoundPtr>);

/// Joins conditions with OR; none gives the constant false.
BoundPtr make_or(std::vector<BoundPtr>);

/// Splits an AND into its conjuncts, in order. Any other condition is its own only conjunct.
std::vector<BoundPtr> conjuncts(const BoundPtr&);

/// Does the same for an OR.
std::vector<BoundPtr> disjuncts(const BoundPtr&);

}  // namespace quorvane
