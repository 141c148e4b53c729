// How a statement changes the rows of a table: in the session's transaction if one is open, else in autocommit mode. In
// autocommit mode its plan runs under the table's lock, so the rows that it found cannot change before it writes.
#pragma once

#include <cstdint>

#include "base/function_ref.h"
#include "query/executor/select/query.h"
#include "query/session/executor_context.h"
#include "query/session/result.h"
#include "storage/table/table.h"

namespace quorvane {

struct PlannedChange {
  ChangeSet change;
  uint64_t count;  // The row count that the statement reports.
};

/// Makes the change that `plan` derives from the table as the statement sees it.
ExecutionResult change_rows(const TableRef&, FunctionRef<PlannedChange(const SnapshotPtr&)> plan, ExecutorContext&);

/// Does the same for a plan that only makes rows to insert, for which no snapshot is needed.
ExecutionResult insert_rows(const TableRef&, FunctionRef<BatchPtr(const TableSchema&)> plan, ExecutorContext&);

/// Runs a query and hands its rows to `use`, which changes the table. If the query reads that table, nobody else can
/// change it in between.
ExecutionResult with_query_result(const TableRef&, const sql::SqlStatement& query, ColumnsBy,
                                  FunctionRef<ExecutionResult(const BatchPtr&)> use, ExecutorContext&);

/// Returns the `_id` of the rows for which `where` holds, or of all if it is null.
RowIds matching_ids(const TableRef&, const SnapshotPtr&, const sql::ExprPtr& where, ExecutorContext&);

RowIds ids_in(const arrow::Array&);

}  // namespace quorvane
