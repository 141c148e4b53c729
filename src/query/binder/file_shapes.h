// The forms of a SELECT over one file that are read in a way of their own. They are recognised by how the statement is
// written, so that its answer doesn't depend on the path that a file's contents allow.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "data/schema.h"
#include "files/input/numeric_comparison.h"
#include "query/ast/select.h"

namespace quorvane {

/// Returns LIMIT plus OFFSET if the statement only shows leading rows of its one source, and otherwise kNoLimit.
uint64_t file_read_row_limit(const sql::SelectStatement&);

/// Returns the name of the result if the statement is a lone COUNT(*) of its one source, with any WHERE and LIMIT.
std::optional<std::string> count_star_select_name(const sql::SelectStatement&);

/// Recognises a column compared with a number, in either order.
std::optional<NumericComparison> as_numeric_comparison(const sql::SqlExpr&);

/// Returns the key of a statement that groups by one column and only shows that and plain aggregates, of which one at
/// least names a column. Its WHERE has only numeric ranges, and its HAVING only aggregates that it shows.
std::optional<std::string> simple_group_key(const sql::SelectStatement&, const TableSchema&);

/// Returns the columns of a statement that consists of nothing but COUNT(DISTINCT column) items, or none.
std::vector<std::string> distinct_count_columns(const sql::SelectStatement&);

}  // namespace quorvane
