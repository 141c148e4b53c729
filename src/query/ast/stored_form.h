// The stored forms of the nodes whose fields in JSON and debug text differ from those in memory. Typically, one
// stored string stands for things that memory keeps apart: a name, a literal, a position, an aggregate. A name
// that would read as one of the others, or as two names, is stored in double quotes.
#pragma once

#include <array>

#include "query/ast/statement.h"

namespace quorvane::sql {

std::string to_stored(const Name&);
Name from_stored(std::string_view name);

struct StoredOrderBy {
  std::string column;
  bool descending = false;
  std::optional<bool> nulls_first;
  OptionalExpr expr;
  SQL_FIELDS(OrderByClause, column, descending, nulls_first, expr)
};

StoredOrderBy to_stored(const OrderByClause&);
OrderByClause from_stored(StoredOrderBy&&);

struct StoredAggregate {
  AggregateFunction func = AggregateFunction::Count;
  std::optional<std::string> column;
  bool distinct = false;
  Alias alias;
  SQL_FIELDS(Aggregate, func, column, distinct, alias)
};

StoredAggregate to_stored(const Aggregate&);
Aggregate from_stored(StoredAggregate&&);

struct StoredWindowFunction {
  std::string name;
  std::vector<std::string> args;
  std::vector<Name> partition_by;
  std::vector<OrderByClause> order_by;
  Alias alias;
  OptionalExpr wrapper;  // The whole item, unless the other fields say it all.
  std::optional<WindowFrame> frame;
  SQL_FIELDS(WindowFunction, name, args, partition_by, order_by, alias, wrapper, frame)
};

StoredWindowFunction to_stored(const WindowFunction&);
WindowFunction from_stored(StoredWindowFunction&&);

/// A last field that is left out when it is absent, so that texts without it and their hashes stay valid.
struct AddedField {
  std::optional<std::string> value;
};

struct StoredSelect {
  bool distinct = false;
  std::optional<std::vector<Name>> distinct_on;
  std::vector<SelectColumn> columns;
  std::optional<FromItem> from;
  std::vector<JoinClause> joins;
  OptionalExpr where_clause;
  std::vector<std::string> group_by;
  std::vector<OptionalExpr> group_by_exprs;
  OptionalExpr having;
  std::vector<OrderByClause> order_by;
  std::optional<uint64_t> limit, offset;
  std::optional<std::pair<std::string, uint64_t>> window_row_number_limit;
  AddedField grouping;
  SQL_FIELDS(SelectStatement, distinct, distinct_on, columns, from, joins, where_clause, group_by, group_by_exprs,
             having, order_by, limit, offset, window_row_number_limit, grouping)
};

StoredSelect to_stored(const SelectStatement&);
SelectStatement from_stored(StoredSelect&&);

template <class T>
concept HasStoredForm = requires(const T& node) {
  to_stored(node);
};

/// Returns the stored names of an enumeration, in the order of its values.
constexpr auto names_of(BinaryOperator) {
  return std::array{"Eq", "NotEq", "Lt", "Le", "Gt", "Ge", "And", "Or", "Add", "Sub", "Mul", "Div", "Mod"};
}
constexpr auto names_of(UnaryOperator) { return std::array{"Not", "Minus"}; }
constexpr auto names_of(AggregateFunction) { return std::array{"Count", "Sum", "Avg", "Min", "Max"}; }
constexpr auto names_of(JoinType) { return std::array{"Inner", "Left", "Right", "Full", "Cross", "Semi", "Anti"}; }
constexpr auto names_of(SetOp) { return std::array{"Union", "Intersect", "Except"}; }
constexpr auto names_of(DefaultFunctionKind) { return std::array{"CurrentDate", "CurrentTimestamp", "UnixTimestamp"}; }

/// The name of a node when it is a kind of a union.
template <class Kind>
inline constexpr std::string_view kKindName = Kind::kName;
template <>
inline constexpr std::string_view kKindName<SelectStatement> = "Select";
template <>
inline constexpr std::string_view kKindName<UnionStatement> = "Union";

/// Removes the first name from a node's kFieldNames and returns it.
constexpr std::string_view take_field_name(std::string_view& names) {
  const std::string_view name = names.substr(0, names.find(','));
  names.remove_prefix(std::min(names.size(), name.size() + 2));
  return name;
}

inline constexpr size_t kMaxJsonDepth = 127;

/// Returns how deeply the arrays and objects of a JSON text are nested.
size_t json_depth(std::string_view);

/// Returns the JSON of a query that will be nested within `depth_around` arrays and objects.
std::string to_json(const SelectStatement&, size_t depth_around);

}  // namespace quorvane::sql
