// The one place where every kind of statement meets its executor.
#pragma once

#include "query/session/executor_context.h"
#include "query/session/result.h"

namespace quorvane {

/// Runs a statement as a part of the one that the context is in; callers from outside use Session::run.
ExecutionResult execute_statement(const sql::SqlStatement&, ExecutorContext&);

}  // namespace quorvane
