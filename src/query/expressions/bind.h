// Turns an expression as it was written into one that can run. Every wrong name, number of arguments
// and type is reported here; a constant that fails, like 1 / 0, fails only when a row needs it.
//
// SQL variables are read from the calling thread, and the clock from the Work.
#pragma once

#include <functional>
#include <span>

#include "query/expressions/bound_expr.h"
#include "query/expressions/scope.h"

namespace quorvane {

namespace sql {
struct SqlExpr;
}

/// Is what the statement around an expression knows and the expression doesn't.
struct ExprBindHooks {
  /// Chooses the text for an unknown name if the whole expression is one.
  Place place = Place::expression;

  /// Lets the messages about texts that are no numbers name the column, as in the WHERE over a stored table.
  bool over_stored_table = false;

  /// Is asked first about every node, parentheses too: for subqueries, aggregates, windows, searches.
  /// It returns null for what isn't its business.
  std::function<BoundPtr(const sql::SqlExpr&)> outside = nullptr;

  /// Is asked about every name before the listed columns are; null leaves the name to them.
  std::function<BoundPtr(const sql::Name&, Place)> column = nullptr;
};

/// Numbers columns by their place in the list.
BoundPtr bind_expression(const sql::SqlExpr&, std::span<const ScopeColumn>, const ExprBindHooks&, CallContext&);

/// Binds a WHERE, ON, HAVING or CHECK. The result is Boolean; a bare column or literal is refused.
BoundPtr bind_condition(const sql::SqlExpr&, std::span<const ScopeColumn>, const ExprBindHooks&, CallContext&);

}  // namespace quorvane
