// The entry points for queries: a SELECT, a set operation, or WITH around one of them.
//
// A query is bound against the context's snapshots and WITH queries, and then runs. A table that is missing is
// "Table '{}' does not exist".
#pragma once

#include "base/arrow.h"
#include "query/ast/statement.h"
#include "query/binder/query_kinds.h"
#include "query/session/executor_context.h"

namespace quorvane {

/// Returns the rows, never with dictionaries. Refuses a statement that is neither a query nor a report before anything
/// runs.
BatchPtr run_query(const sql::SqlStatement&, ExecutorContext&, ColumnsBy = ColumnsBy::name);

/// Gives the schema of the same rows to `begin`, and then the rows to `write`, batch by batch and in order, until that
/// returns false. Both are called on this thread.
void stream_query(const sql::SqlStatement&, ExecutorContext&, FunctionRef<void(const ArrowSchemaPtr&)> begin,
                  FunctionRef<bool(const BatchPtr&)> write);

/// Returns the names and types that `run_query` would give. It reads no row of a table, but examines text files for
/// their types.
ArrowSchemaPtr describe_query(const sql::SqlStatement&, ExecutorContext&);

/// Runs a SELECT without FROM, such as `parse_filter` gives, as if FROM named this very table.
BatchPtr run_query_on(const TableRef&, const sql::SelectStatement&, ExecutorContext&);

/// Finds the rows that UPDATE or DELETE affects: those of the snapshot for which `where` holds, or all if it is null.
/// Returns their `_id` and then the value of each expression, in the order of the table. Subqueries that name the
/// table see the same snapshot.
BatchPtr matching_rows(const TableRef&, SnapshotPtr, const sql::ExprPtr& where, std::span<const sql::ExprPtr> values,
                       ExecutorContext&);

}  // namespace quorvane
