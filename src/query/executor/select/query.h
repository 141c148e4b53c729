// The entry points for queries: a SELECT, a set operation, or WITH around one of them.
//
// A query is bound against the context's snapshots and WITH queries, and then runs. A table that is missing is
// "Table '{}' does not exist".
#pragma once

#include "base/arrow.h"
#include "query/ast/statement.h"
#include "query/session/executor_context.h"

namespace quorvane {

/// How the columns of a result are identified. By position, every item gets a column: a column that is listed
/// twice, and a plain item beside aggregates without groups. A lone star then leaves out `_id` as all other stars do.
/// Rows that are stored by name keep a plain item beside aggregates too, and are otherwise as by name.
enum class ColumnsBy { name, stored_name, position };

/// Tells whether the statement is a query, with nothing but queries in its WITH.
bool is_query(const sql::SqlStatement&);

/// Returns the rows, never with dictionaries. Refuses a statement that is no query before anything runs.
BatchPtr run_query(const sql::SqlStatement&, ExecutorContext&, ColumnsBy = ColumnsBy::name);

/// Returns the names and types that `run_query` would give. It reads no row.
ArrowSchemaPtr describe_query(const sql::SqlStatement&, ExecutorContext&);

/// Runs a SELECT without FROM, such as `parse_filter` gives, as if FROM named this very table.
BatchPtr run_query_on(const TableRef&, const sql::SelectStatement&, ExecutorContext&);

/// Finds the rows that UPDATE or DELETE affects: those of the snapshot for which `where` holds, or all if it is null.
/// Returns their `_id` and then the value of each expression, in the order of the table. Subqueries that name the
/// table see the same snapshot.
BatchPtr matching_rows(const TableRef&, SnapshotPtr, const sql::ExprPtr& where, std::span<const sql::ExprPtr> values,
                       ExecutorContext&);

}  // namespace quorvane
