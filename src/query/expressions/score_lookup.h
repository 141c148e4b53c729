// The value of FTS_SCORE: a lookup of each row's id in the result of a search.
#pragma once

#include "query/expressions/bound_expr.h"

namespace quorvane {

/// `ids` will hold ascending Int64 values, and `scores` a Float64 for each. Any other id, and NULL, gives 0.0.
BoundPtr make_score_lookup(BoundPtr id, std::shared_ptr<const SubqueryResult> ids,
                           std::shared_ptr<const SubqueryResult> scores);

}  // namespace quorvane
