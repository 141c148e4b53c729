// What the statements that create tables have in common.
#pragma once

#include "base/arrow.h"
#include "base/call_context.h"
#include "query/session/executor_context.h"
#include "storage/table/database.h"

namespace quorvane {

/// Creates a table, with the rows if there are any; in a transaction they join its changes.
/// Throws if a table or a view has its name.
void create_table(const TableRef&, TableSchema, const BatchPtr& rows, ExecutorContext&);

/// Returns a column without constraints for each of a query's result. Types that no column holds become text.
TableSchema schema_for(const arrow::Schema& result);

}  // namespace quorvane
