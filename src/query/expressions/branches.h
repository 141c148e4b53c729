// CASE and COALESCE, on which the other conditional functions are built. A branch is evaluated only for the rows that
// take it, and all branches are converted to their common type.
#pragma once

#include <vector>

#include "query/expressions/bound_expr.h"

namespace quorvane {

/// Gives each row the result of its first true condition. A result beyond the last condition is the ELSE.
BoundPtr make_case(std::vector<BoundPtr> conditions, std::vector<BoundPtr> results);

/// Like `make_case` with the conditions `subject = candidate`, but evaluates the subject only once.
BoundPtr make_simple_case(BoundPtr subject, std::vector<BoundPtr> candidates, std::vector<BoundPtr> results);

/// The parts of a CASE. A missing ELSE is a NULL constant.
struct CaseBranches {
  std::vector<BoundPtr> conditions;
  std::vector<BoundPtr> results;
  BoundPtr otherwise;
};

/// Takes a CASE apart, or returns nothing for any other expression. A subject must be a column.
std::optional<CaseBranches> case_branches(const BoundExpr&);

/// Gives each row the first of the values that isn't NULL.
BoundPtr make_coalesce(std::vector<BoundPtr> values);

}  // namespace quorvane
