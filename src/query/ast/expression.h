// Expressions as they were written. Nothing is resolved here: names are text and nothing has a type.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "data/types.h"
#include "data/value.h"
#include "query/ast/node.h"

namespace quorvane::sql {

struct SqlExpr;
struct SelectStatement;
using ExprPtr = Node<SqlExpr>;

/// An ExprPtr that is null when the expression was not written.
struct OptionalExpr : ExprPtr {
  using ExprPtr::ExprPtr;
  OptionalExpr(ExprPtr expr) : ExprPtr(std::move(expr)) {}
};

/// Names a column. In db.t.price the table is "db.t"; "user.name" in quotes is all column.
struct Name {
  std::string table;  // Empty without a qualifier.
  std::string column;

  /// Returns the name as messages show it: t.price.
  std::string text() const { return table.empty() ? column : table + '.' + column; }
  bool operator==(const Name&) const = default;
};

enum class BinaryOperator : uint8_t { Eq, NotEq, Lt, Le, Gt, Ge, And, Or, Add, Sub, Mul, Div, Mod };
enum class UnaryOperator : uint8_t { Not, Minus };

/// Orders the binary operators from the loosest to the tightest.
enum class Precedence : uint8_t { Or, And, Comparison, Sum, Product };

constexpr Precedence precedence_of(BinaryOperator op) {
  if (op <= BinaryOperator::Ge) return Precedence::Comparison;
  if (op == BinaryOperator::And) return Precedence::And;
  if (op == BinaryOperator::Or) return Precedence::Or;
  return op <= BinaryOperator::Sub ? Precedence::Sum : Precedence::Product;
}

/// One item of ORDER BY: an expression (a Column for a name, a Function for COUNT(*)) or a position.
struct OrderByClause {
  OptionalExpr expr;      // Null for a position.
  uint64_t position = 0;  // Counts the select items from 1; as written, so it may be 0.
  bool descending = false;
  std::optional<bool> nulls_first;
  SQL_FIELDS(OrderByClause, expr, position, descending, nulls_first)
};

struct UnboundedPreceding {
  SQL_FIELDS(UnboundedPreceding)
};

struct Preceding {
  int64_t count = 0;  // May be negative.
  SQL_WRAPS(Preceding, count)
};

struct CurrentRow {
  SQL_FIELDS(CurrentRow)
};

struct Following {
  int64_t count = 0;  // May be negative.
  SQL_WRAPS(Following, count)
};

struct UnboundedFollowing {
  SQL_FIELDS(UnboundedFollowing)
};

using WindowFrameBound = OneOf<UnboundedPreceding, Preceding, CurrentRow, Following, UnboundedFollowing>;

struct WindowFrame {
  bool rows = true;  // False for RANGE.
  WindowFrameBound start, end;
  SQL_FIELDS(WindowFrame, rows, start, end)
};

struct Column {
  Name name;
  SQL_WRAPS(Column, name)
};

/// Holds NULL, a Bool, an Int64, a Float64 or a String; -5 is a UnaryOp. A parameter may bring any value.
struct Literal {
  Value value;
  std::optional<std::string> spelling = {};  // See `Parameter::text`. It is neither stored nor compared.
  SQL_WRAPS(Literal, value)
};

struct Operation {
  BinaryOperator op;
  ExprPtr operand;
  SQL_FIELDS(Operation, op, operand)
};

/// An operator chain: operators of one precedence, applied from the left, as in a OR b OR c or a + b - c. A chain is
/// flat, so it may be very long. `rest` is never empty and has exactly one entry for a comparison.
struct BinaryOp {
  ExprPtr first;
  std::vector<Operation> rest;

  Precedence precedence() const { return precedence_of(rest.front().op); }
  SQL_FIELDS(BinaryOp, first, rest)
};

struct UnaryOp {
  UnaryOperator op;
  ExprPtr expr;
  SQL_FIELDS(UnaryOp, op, expr)
};

struct Like {
  Name column;
  std::string pattern;
  bool negated = false;
  SQL_FIELDS(Like, column, pattern, negated)
};

/// Tests a plain column. Any other left side becomes a call of REGEXP_LIKE.
struct Regexp {
  Name column;
  std::string pattern;
  bool negated = false;
  SQL_FIELDS(Regexp, column, pattern, negated)
};

/// The values of a list that have a spelling, as a Literal may: their positions, ascending, and their texts.
using Spellings = std::vector<std::pair<size_t, std::string>>;

struct In {
  Name column;
  std::vector<Value> values;  // May be empty.
  bool negated = false;
  Spellings spellings = {};
  SQL_FIELDS(In, column, values, negated)
};

struct InSubquery {
  Name column;
  Node<SelectStatement> stmt;
  bool negated = false;
  SQL_FIELDS(InSubquery, column, stmt, negated)
};

struct ExistsSubquery {
  Node<SelectStatement> stmt;
  SQL_FIELDS(ExistsSubquery, stmt)
};

struct ScalarSubquery {
  Node<SelectStatement> stmt;
  SQL_FIELDS(ScalarSubquery, stmt)
};

/// Holds both forms of CASE: the condition of CASE x WHEN v is x = v.
struct Case {
  std::vector<std::pair<ExprPtr, ExprPtr>> when_then;  // May be empty.
  OptionalExpr else_expr;
  SQL_FIELDS(Case, when_then, else_expr)
};

/// Tests a plain column. Any other left side becomes two comparisons.
struct Between {
  Name column;
  ExprPtr low, high;
  bool negated = false;
  SQL_FIELDS(Between, column, low, high, negated)
};

struct IsNull {
  Name column;
  bool negated = false;
  SQL_FIELDS(IsNull, column, negated)
};

struct FtsMatch {
  std::string query;
  bool fuzzy = false;
  SQL_FIELDS(FtsMatch, query, fuzzy)
};

struct FtsScore {
  std::optional<std::string> query;  // Absent: that of the statement's MATCH.
  SQL_FIELDS(FtsScore, query)
};

/// A call of a function or an aggregate. The name may have any letter case. COUNT(*) has no arguments, and
/// COUNT(DISTINCT x) is a call of kCountDistinct.
struct Function {
  std::string name;
  std::vector<ExprPtr> args;
  SQL_FIELDS(Function, name, args)
};

inline constexpr std::string_view kCountDistinct = "COUNT_DISTINCT";

struct Variable {
  std::string name;  // Without the dollar sign.
  SQL_WRAPS(Variable, name)
};

struct Cast {
  ExprPtr expr;
  DataType data_type;
  SQL_FIELDS(Cast, expr, data_type)
};

struct Paren {
  ExprPtr expr;
  SQL_WRAPS(Paren, expr)
};

/// A subscript after a call: f(x)[1].
struct ArrayIndex {
  ExprPtr array, index;
  SQL_FIELDS(ArrayIndex, array, index)
};

struct ArrayLiteral {
  std::vector<double> values;
  SQL_WRAPS(ArrayLiteral, values)
};

struct TopkDistance {
  Name col;
  std::vector<double> query;
  uint64_t k = 0;
  std::string metric;
  SQL_FIELDS(TopkDistance, col, query, k, metric)
};

struct ExplodeRename {
  ExprPtr inner;
  std::vector<std::string> names;
  SQL_FIELDS(ExplodeRename, inner, names)
};

/// A call with OVER. The name is in upper case.
struct Window {
  std::string name;
  std::vector<ExprPtr> args;
  std::vector<Name> partition_by;
  std::vector<OrderByClause> order_by;
  std::optional<WindowFrame> frame;
  SQL_FIELDS(Window, name, args, partition_by, order_by, frame)
};

struct SqlExpr : OneOf<Column, Literal, BinaryOp, UnaryOp, Like, Regexp, In, InSubquery, ExistsSubquery, ScalarSubquery,
                       Case, Between, IsNull, FtsMatch, FtsScore, Function, Variable, Cast, Paren, ArrayIndex,
                       ArrayLiteral, TopkDistance, ExplodeRename, Window> {
  SQL_LARGE_UNION(SqlExpr)
};

/// Makes a node of any kind of expression: make_expr(Column{name}).
template <class Kind>
ExprPtr make_expr(Kind&& kind) {
  return make_node<SqlExpr>(std::forward<Kind>(kind));
}

/// Returns the expression without the parentheses around it.
const SqlExpr& without_parens(const SqlExpr&);

}  // namespace quorvane::sql
