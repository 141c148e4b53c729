// Dispatches each kind of statement to its executor.
#pragma once

#include "query/ast/statement.h"
#include "query/session/executor_context.h"
#include "query/session/result.h"

namespace quorvane {

/// Runs a statement within an existing context. Callers outside the executor use `execute_sql`.
ExecutionResult execute_statement(const sql::SqlStatement&, ExecutorContext&);

}  // namespace quorvane
