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

/// Recognises s LIKE 'x%', with no other wildcard.
std::optional<int> prefix_like_predicate(const sql::SqlExpr&, const TableSchema&);

/// Recognises a literal compared with an expression over one text column, such as UPPER(s) = 'X'.
std::optional<int> text_function_predicate(const sql::SqlExpr&, const TableSchema&);

/// Recognises x NOT BETWEEN 1 AND 5 AND s NOT LIKE 'p', in either order.
bool is_not_between_and_not_like(const sql::SqlExpr&, const TableSchema&);

/// Recognises AND, OR and NOT over = and IN on the key column and over ranges and IN on at most two numeric columns,
/// and returns the latter. A list has at most 16 values.
std::optional<std::vector<int>> fused_predicate_lanes(const sql::SqlExpr&, int key_column, const TableSchema&);

/// Recognises AND and OR over comparisons with constants, IN, BETWEEN and IS [NOT] NULL, on columns of numbers, texts
/// and booleans.
bool is_scan_predicate(const sql::SqlExpr&, const TableSchema&);

}  // namespace quorvane
