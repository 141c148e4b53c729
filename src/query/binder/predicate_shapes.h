// Recognisers for the shapes of conditions that the gates of fast paths ask about. They look at a condition as it was
// written and return the position of the column that it tests, or nothing for any other shape. They never fail.
#pragma once

#include <optional>
#include <vector>

#include "data/schema.h"
#include "query/ast/expression.h"

namespace quorvane {

/// Returns the position of a column of the table, or kIdColumn. The qualifier is ignored.
std::optional<int> table_column(const sql::Name&, const TableSchema&);

/// Recognises a plain column.
std::optional<int> table_column(const sql::SqlExpr&, const TableSchema&);

/// Recognises s = 'x' and 'x' = s, for a text column and a text that isn't empty.
std::optional<int> string_equality_predicate(const sql::SqlExpr&, const TableSchema&);

/// Recognises x BETWEEN 1 AND 5.
std::optional<int> between_range_predicate(const sql::SqlExpr&, const TableSchema&);

/// Recognises x = 5, x < 5, 5 < x and the like, but neither 5 = x nor x <> 5.
std::optional<int> numeric_range_predicate(const sql::SqlExpr&, const TableSchema&);

/// Recognises either of the last two: a range.
std::optional<int> simple_column_predicate(const sql::SqlExpr&, const TableSchema&);

/// Recognises one to eight ranges under AND, and returns the column of each. The list is empty for any other shape.
std::vector<int> range_conjunction_list(const sql::SqlExpr&, const TableSchema&);

}  // namespace quorvane
