// DELETE, for callers that have a table and a condition instead of a statement.
#pragma once

#include "query/executor/query_context.h"
#include "query/executor/result.h"
#include "query/tree/expression.h"

namespace quorvane {

/// Deletes the rows for which `where` holds, or all if it is null, and counts them.
ExecutionResult delete_where(const TableRef&, const sql::ExprPtr& where, QueryContext&);

}  // namespace quorvane
