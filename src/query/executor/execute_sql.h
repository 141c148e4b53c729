// The entry point for SQL. Everything here runs in the session of its context, and in that session's open transaction.
#pragma once

#include <span>
#include <string_view>

#include "base/error.h"
#include "base/function_ref.h"
#include "query/ast/statement.h"
#include "query/session/executor_context.h"
#include "query/session/result.h"

namespace quorvane {

class SqlText;

/// Runs the statements of a text in order, up to the first error, and returns the result of the last. A transaction
/// that the text has opened is rolled back at an error.
ExecutionResult execute_sql(std::string_view text, ExecutorContext&);
ExecutionResult execute_sql(const SqlText&, ExecutorContext&);

/// Does the same for statements that are parsed already, and so never takes a preparse path.
ExecutionResult execute_sql(std::span<const sql::SqlStatement>, ExecutorContext&);

/// Returns the error for a text that holds no statement.
Error no_statement_to_execute();

/// Runs what has no SQL text as if it were one statement.
ExecutionResult execute_as_statement(FunctionRef<ExecutionResult()>, ExecutorContext&);

}  // namespace quorvane
