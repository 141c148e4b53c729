// What callers of the binder need to know before they bind: which statements are queries, and how columns are counted.
#pragma once

#include "query/ast/statement.h"

namespace quorvane {

/// How the columns of a result are identified. By position, every item gets a column: a column that is listed
/// twice, and a plain item beside aggregates without groups. A lone star then leaves out `_id` as all other stars do.
/// Rows that are stored by name keep a plain item beside aggregates too, and are otherwise as by name.
enum class ColumnsBy { name, stored_name, position };

/// Tells whether the statement is a query, with nothing but queries and reports in its WITH.
bool is_query(const sql::SqlStatement&);

/// Tells whether the statement shows facts about the database and changes nothing: SHOW, DESCRIBE, PRAGMA, and EXPLAIN
/// without ANALYZE.
bool is_report(const sql::SqlStatement&);

/// Tells whether the statement is one of the two, so that a table or a name in WITH can be made of its rows.
bool gives_rows(const sql::SqlStatement&);

}  // namespace quorvane
