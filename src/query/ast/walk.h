// Traversal and comparison of syntax trees. Traversal is pre-order, in the order of the fields.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/function_ref.h"
#include "query/ast/select.h"

namespace quorvane::sql {

/// Tells a walk whether to descend into the expression that it has just visited.
enum class Walk { inside, past };

using ExprVisitor = FunctionRef<Walk(const SqlExpr&)>;

/// Visits every SqlExpr of the tree. The children of a subquery are the expressions of its statement.
void for_each_expr(const SqlExpr&, ExprVisitor);
void for_each_expr(const SelectStatement&, ExprVisitor);
void for_each_expr(const SqlStatement&, ExprVisitor);

/// Visits every column name wherever it stands (x LIKE, PARTITION BY x), subqueries included.
void for_each_name(const SqlExpr&, FunctionRef<void(const Name&)>);

/// Visits every source of FROM and JOIN, those of subqueries and inner statements included.
void for_each_from_item(const SelectStatement&, FunctionRef<void(const FromItem&)>);
void for_each_from_item(const SqlStatement&, FunctionRef<void(const FromItem&)>);

/// Returns a copy of the query in which every source, at any depth, is replaced by what `replacement` returns for it,
/// if anything. Replacements are not traversed.
SelectStatement replace_from_items(const SelectStatement&,
                                   FunctionRef<std::optional<FromItem>(const FromItem&)> replacement);

/// Returns the window calls of the expression from left to right, without those of its subqueries.
std::vector<const Window*> window_calls(const SqlExpr&);

/// Appends the columns that the expression may read, in the order of the walk and with repetitions.
void collect_expr_columns(const SqlExpr&, std::vector<std::string>& columns);

/// Compares field by field: letter case and parentheses count.
bool operator==(const SqlExpr&, const SqlExpr&);
bool operator==(const SelectStatement&, const SelectStatement&);
bool operator==(const SqlStatement&, const SqlStatement&);

/// Compares like ==, but ignores parentheses and the letter case of function names.
bool equivalent(const SqlExpr&, const SqlExpr&);

}  // namespace quorvane::sql
