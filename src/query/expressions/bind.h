// The expression binder turns a syntax tree into a typed expression that can be evaluated. It reports every unknown
// name, wrong number of arguments and wrong type. A constant that fails, like 1 / 0, fails only when a row needs it.
//
// SQL variables are read from the calling thread, and the clock from the CallContext.
#pragma once

#include <functional>
#include <span>

#include "query/expressions/bound_expr.h"
#include "query/expressions/scope.h"

namespace quorvane {

namespace sql {
struct SqlExpr;
}

/// What the enclosing statement contributes to the binding of an expression.
struct ExprBindHooks {
  /// Chooses the error message if the whole expression is an unknown column name.
  Place place = Place::expression;

  /// Whether the message about a non-numeric string names the column, as it does in the WHERE of a stored table.
  bool over_stored_table = false;

  /// Called first for every node, parentheses included, so that the statement can bind subqueries, aggregates, window
  /// calls and searches. It returns null for all other nodes.
  std::function<BoundPtr(const sql::SqlExpr&)> outside = nullptr;

  /// Called for every column name before the listed columns are searched. It returns null to leave the name to them.
  std::function<BoundPtr(const sql::Name&, Place)> column = nullptr;
};

/// Binds a value. Columns are numbered by their position in the list.
BoundPtr bind_expression(const sql::SqlExpr&, std::span<const ScopeColumn>, const ExprBindHooks&, CallContext&);

/// Binds a WHERE, ON, HAVING or CHECK. The result is Boolean; a bare column or literal is refused.
BoundPtr bind_condition(const sql::SqlExpr&, std::span<const ScopeColumn>, const ExprBindHooks&, CallContext&);

}  // namespace quorvane
