#include "query/executor/statements/assignments.h"

#include <algorithm>

#include "data/coerce.h"
#include "storage/format/segment.h"

namespace quorvane {
namespace {

/// Reads what a user would call a literal, although the parser makes expressions of -5 and [1, 2].
std::optional<Value> literal_of(const sql::SqlExpr& written) {
  const sql::SqlExpr& expr = sql::without_parens(written);
  if (const auto* literal = expr.as<sql::Literal>()) return literal->value;
  if (const auto* vector = expr.as<sql::ArrayLiteral>())
    return Value::binary(
        Value::fixed_list(std::vector<float>(vector->values.begin(), vector->values.end())).as_bytes());
  const auto* negation = expr.as<sql::UnaryOp>();
  if (!negation || negation->op != sql::UnaryOperator::Minus) return std::nullopt;
  std::optional<Value> number = literal_of(*negation->expr);
  if (!number || !number->is_number()) return std::nullopt;
  bool stays_integer = number->kind() == ValueKind::int64 && number->as_int64() != INT64_MIN;
  return stays_integer ? Value::int64(-number->as_int64()) : Value::float64(-number->to_double());
}

std::optional<Value> literal_for(const Column& column, const sql::SqlExpr& written) {
  const auto* literal = sql::without_parens(written).as<sql::Literal>();
  if (literal && literal->spelling && is_text(column.type)) return Value::string(*literal->spelling);
  return literal_of(written);
}

/// Tells whether a qualifier is empty or names the table, with or without its database.
bool means_table(std::string_view qualifier, std::string_view table) {
  return qualifier.empty() || equals_ignoring_case(qualifier, table) ||
         equals_ignoring_case(qualifier, table.substr(table.rfind('.') + 1));
}

std::optional<Assignment> from_column(int target, const sql::Name& name, std::string_view table,
                                      const TableSchema& schema, const TargetColumns& excluded) {
  std::optional<int> source = schema.column_index_by_name(name.column);
  if (equals_ignoring_case(name.table, "excluded")) {
    if (!source || !std::ranges::count(excluded, &schema.columns[*source])) return std::nullopt;
    return Assignment{target, Assignment::ExcludedCell{*source}};
  }
  if (!means_table(name.table, table) || (!source && name.column != kIdColumnName)) return std::nullopt;
  return Assignment{target, Assignment::OldCell{source.value_or(kIdColumn)}};
}

}  // namespace

BoundAssignments bind_assignments(const sql::Assignments& written, std::string_view table, const TableSchema& schema,
                                  const TargetColumns& excluded) {
  BoundAssignments bound;
  for (const auto& [name, expr] : written) {
    if (name == kIdColumnName) throw Error{ErrorKind::invalid_input, "UPDATE cannot assign to internal _id"};
    std::optional<int> target = schema.column_index_by_name(name);
    if (!target) throw Error{ErrorKind::invalid_input, "UPDATE column '", name, "' does not exist"};

    const auto* column = sql::without_parens(*expr).as<sql::Column>();
    std::optional<Assignment> assignment =
        column ? from_column(*target, column->name, table, schema, excluded) : std::nullopt;
    if (std::optional<Value> literal = literal_for(schema.columns[*target], *expr))
      assignment = {*target, coerce(*literal, schema.columns[*target])};
    if (assignment) {
      std::erase_if(bound.list, [&](const Assignment& earlier) { return earlier.column == target; });
      bound.list.push_back(std::move(*assignment));
    } else if (!bound.refusal) {
      bound.refusal = column ? Error{ErrorKind::invalid_input, "Column '", column->name.text(), "' not found"}
                             : Error{ErrorKind::unsupported, "Complex expressions in UPDATE not yet supported"};
    }
  }
  return bound;
}

}  // namespace quorvane
