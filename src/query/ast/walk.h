// Looking through a tree and comparing trees. Walks go in the order of the fields, parents first.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/function_ref.h"
#include "query/ast/select.h"

namespace quorvane::sql {

/// Tells a walk whether to look inside the expression that it has just shown.
enum class Walk { inside, past };

using ExprVisitor = FunctionRef<Walk(const SqlExpr&)>;

/// Shows every SqlExpr of the tree. The inside of a subquery is the expressions of its statement.
void for_each_expr(const SqlExpr&, ExprVisitor);
void for_each_expr(const SelectStatement&, ExprVisitor);
void for_each_expr(const SqlStatement&, ExprVisitor);

/// Shows every name of a column wherever it stands (x LIKE, PARTITION BY x), subqueries included.
void for_each_name(const SqlExpr&, FunctionRef<void(const Name&)>);

/// Shows every source of FROM and JOIN, those of subqueries and inner statements included.
void for_each_from_item(const SelectStatement&, FunctionRef<void(const FromItem&)>);
void for_each_from_item(const SqlStatement&, FunctionRef<void(const FromItem&)>);

/// Returns the query with every source, at any depth, for which `replacement` gives another. What it
/// gives is not looked into.
SelectStatement replace_from_items(const SelectStatement&,
                                   FunctionRef<std::optional<FromItem>(const FromItem&)> replacement);

/// Returns the window calls of the expression from left to right, without those of its subqueries.
std::vector<const Window*> window_calls(const SqlExpr&);

/// Returns, sorted, every name that may be a column which the query reads, without qualifiers; the
/// reader drops what its table doesn't have. Returns nothing if a star asks for all, or if there is none.
std::optional<std::vector<std::string>> collect_select_columns(const SelectStatement&);

/// Appends the columns that the expression may read, in the order of the walk and with repetitions.
void collect_expr_columns(const SqlExpr&, std::vector<std::string>& columns);

/// Compares field by field: letter case and parentheses count.
bool operator==(const SqlExpr&, const SqlExpr&);
bool operator==(const SelectStatement&, const SelectStatement&);
bool operator==(const SqlStatement&, const SqlStatement&);

/// Compares like ==, but looks through parentheses and ignores the letter case of function names.
bool equivalent(const SqlExpr&, const SqlExpr&);

}  // namespace quorvane::sql
