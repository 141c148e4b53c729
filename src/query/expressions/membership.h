// The IN predicate. A value is compared with each member as `=` would compare them.
#pragma once

#include <span>
#include <string_view>

#include "query/expressions/bound_expr.h"

namespace quorvane {

/// Makes `operand [NOT] IN (list)`. A NULL text is in no list; any other NULL operand gives NULL, and so does
/// a NULL in the list where nothing else matches. `column` is as for `make_comparable`.
BoundPtr make_in_list(BoundPtr operand, std::span<const Value> list, bool negated, std::string_view column = {});

/// Makes `operand [NOT] IN (SELECT …)` for a subquery whose values will have the given type.
/// It is never NULL: NULLs on either side match nothing.
BoundPtr make_in_subquery(BoundPtr operand, std::shared_ptr<const SubqueryResult>, const TypePtr& type, bool negated);

/// Makes the test whether an Int64 id is among those that a search will find. It is NULL for a NULL id.
BoundPtr make_in_ids(BoundPtr id, std::shared_ptr<const SubqueryResult> ids);

/// Rewrites the operands of an OR: equalities between one column and constants are merged into one IN.
std::vector<BoundPtr> merge_equalities(std::vector<BoundPtr> alternatives);

}  // namespace quorvane
