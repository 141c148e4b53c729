// DELETE, for callers that have a table and a condition instead of a statement.
#pragma once

#include "query/ast/expression.h"
#include "query/session/executor_context.h"
#include "query/session/result.h"

namespace quorvane {

/// Deletes the rows for which `where` holds, or all if it is null, and counts them.
ExecutionResult delete_where(const TableRef&, const sql::ExprPtr& where, ExecutorContext&);

}  // namespace quorvane
