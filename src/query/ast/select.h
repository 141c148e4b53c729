// Queries as they were written: SELECT with its list, its sources and its clauses, and set operations.
#pragma once

#include "query/ast/expression.h"

namespace quorvane::sql {

struct SqlStatement;

using Alias = std::optional<std::string>;

/// Holds settings in written order: the name in lower case, the value as text.
using Options = std::vector<std::pair<std::string, std::string>>;

/// The select item * or t.*.
struct All {
  std::string table;  // Empty for *.
  SQL_WRAPS(All, table)
};

struct AllExclude {
  std::vector<Name> columns;
  SQL_WRAPS(AllExclude, columns)
};

struct AllReplace {
  std::vector<std::pair<ExprPtr, std::string>> replacements;  // The new value, and the column that it replaces.
  SQL_WRAPS(AllReplace, replacements)
};

/// The select item COLUMNS('regular expression').
struct Columns {
  std::string pattern;
  SQL_WRAPS(Columns, pattern)
};

struct ColumnAlias {
  Name column;
  std::string alias;
  SQL_FIELDS(ColumnAlias, column, alias)
};

enum class AggregateFunction : uint8_t { Count, Sum, Avg, Min, Max };

/// Returns "COUNT", "SUM", "AVG", "MIN" or "MAX".
std::string_view aggregate_name(AggregateFunction);

/// Returns the aggregate that has the name, in any letter case.
std::optional<AggregateFunction> find_aggregate(std::string_view name);

/// A select item that is one aggregate of *, a column or a literal. An aggregate of anything else is an Expression.
struct Aggregate {
  AggregateFunction func = AggregateFunction::Count;
  OptionalExpr argument;  // A Column or a Literal; null for *.
  bool distinct = false;
  Alias alias;
  SQL_FIELDS(Aggregate, func, argument, distinct, alias)
};

/// Returns the item for a call such as SUM(x) or COUNT(*), or nothing for any other expression.
std::optional<Aggregate> as_plain_aggregate(const SqlExpr&);

/// Any other select item. It may hold window calls too: a + SUM(x) OVER ().
struct Expression {
  ExprPtr expr;
  Alias alias;
  SQL_FIELDS(Expression, expr, alias)
};

/// A select item that is named after its first window call. `expr` is the whole item: a Window, or
/// an expression with at least one in it.
struct WindowFunction {
  ExprPtr expr;
  Alias alias;
  SQL_FIELDS(WindowFunction, expr, alias)
};

using SelectColumn =
    OneOf<All, AllExclude, AllReplace, Columns, Column, ColumnAlias, Aggregate, Expression, WindowFunction>;

/// Names a table, a view or a WITH query, perhaps as "db.t".
struct NamedTable {
  std::string table;
  Alias alias;
  SQL_FIELDS(Table, table, alias)
};

/// A derived table.
struct Subquery {
  Node<SqlStatement> stmt;  // A SelectStatement or a UnionStatement.
  std::string alias;
  SQL_FIELDS(Subquery, stmt, alias)
};

struct TableFunction {
  std::string func;  // "READ_CSV", "READ_JSON" or "READ_PARQUET".
  std::string file;
  Options options;
  Alias alias;
  SQL_FIELDS(TableFunction, func, file, options, alias)
};

struct TopkDistanceTable {
  Name col;
  std::vector<double> query;
  uint64_t k = 0;
  std::string metric;
  Alias alias;
  SQL_FIELDS(TopkDistance, col, query, k, metric, alias)
};

struct DirectFile {
  std::string file;
  Alias alias;
  SQL_FIELDS(DirectFile, file, alias)
};

struct LateralExplode {
  ExprPtr expr;
  std::string table_alias, column_alias;
  bool outer = false;
  SQL_FIELDS(LateralExplode, expr, table_alias, column_alias, outer)
};

struct LateralPosExplode {
  ExprPtr expr;
  std::string table_alias, position_alias, column_alias;
  bool outer = false;
  SQL_FIELDS(LateralPosExplode, expr, table_alias, position_alias, column_alias, outer)
};

/// A lateral view of STACK, JSON_TUPLE or INLINE.
struct LateralStack {
  uint64_t rows = 0;
  std::vector<ExprPtr> values;  // Row after row. A stored tree may have the wrong number.
  std::string table_alias;
  std::vector<std::string> column_aliases;
  SQL_FIELDS(LateralStack, rows, values, table_alias, column_aliases)
};

using FromItem = OneOf<NamedTable, Subquery, TableFunction, TopkDistanceTable, DirectFile, LateralExplode,
                       LateralPosExplode, LateralStack>;

enum class JoinType : uint8_t { Inner, Left, Right, Full, Cross, Semi, Anti };

/// Joins one more source to all before it. Commas and lateral views are Cross joins.
struct JoinClause {
  JoinType join_type = JoinType::Inner;
  FromItem right;
  ExprPtr on;  // The literal true for a Cross join.
  SQL_FIELDS(JoinClause, join_type, right, on)
};

struct SelectStatement {
  bool distinct = false;  // Also true with DISTINCT ON.
  std::optional<std::vector<Name>> distinct_on;
  std::vector<SelectColumn> columns;
  std::optional<FromItem> from;
  std::vector<JoinClause> joins;
  OptionalExpr where_clause;
  std::vector<ExprPtr> group_by;  // Columns, and expressions that begin with a call.
  OptionalExpr having;
  std::vector<OrderByClause> order_by;
  std::optional<uint64_t> limit, offset;
  /// Keeps only the rows whose ROW_NUMBER item of this alias is at most this number. Only stored trees have it.
  std::optional<std::pair<std::string, uint64_t>> window_row_number_limit;
  std::optional<std::string> grouping;  // "ROLLUP", "CUBE" or "GROUPING SETS".
  SQL_FIELDS(SelectStatement, distinct, distinct_on, columns, from, joins, where_clause, group_by, having, order_by,
             limit, offset, window_row_number_limit, grouping)
};

enum class SetOp : uint8_t { Union, Intersect, Except };

struct SetOperation {
  SetOp set_op = SetOp::Union;
  bool all = false;
  Node<SelectStatement> operand;
  SQL_FIELDS(SetOperation, set_op, all, operand)
};

/// A chain of set operations, all of one precedence and applied from the left. A chain may be very
/// long; `rest` is never empty. Order, limit and offset are those of the combined rows.
struct UnionStatement {
  Node<SelectStatement> first;
  std::vector<SetOperation> rest;
  std::vector<OrderByClause> order_by;
  std::optional<uint64_t> limit, offset;
  SQL_FIELDS(UnionStatement, first, rest, order_by, limit, offset)
};

}  // namespace quorvane::sql
