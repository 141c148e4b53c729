// The simple queries that some methods take in place of SQL: a list of columns, a set of ids, one comparison.
// One that doesn't match the table's schema gives no result, and no error. Nothing here needs the interpreter lock.
#pragma once

#include "base/call_context.h"
#include "query/ast/expression.h"
#include "storage/snapshot/snapshot.h"

namespace quorvane::python {

inline bool is_time(ColumnType type) { return type == ColumnType::date || type == ColumnType::timestamp; }

/// Counts dates and timestamps as numbers too.
inline bool holds_numbers(ColumnType type) { return traits(type).physical == PhysicalType::int64 || is_float(type); }

/// Returns the positions of the named columns, `_id` included; without names, those of `_id` and all others.
std::optional<std::vector<int>> find_columns(const TableSchema&, const std::vector<std::string>* names);

/// One row as plain values. Building Arrow arrays for it would cost more than the lookup itself.
struct SingleRow {
  SchemaPtr schema;
  std::vector<int> columns;
  std::vector<Value> cells;
};

/// Returns nothing if the row or a column is missing.
std::optional<SingleRow> read_row(const Snapshot&, RowId, const std::vector<std::string>* names);

/// Returns the rows in the order of their ids, each once, or null if an id or a column is missing.
BatchPtr read_every_id(const Snapshot&, RowIds, const std::vector<std::string>* names, CallContext&);

/// Compares a text column with a text, or a column of numbers, dates or timestamps with a number.
struct ColumnComparison {
  /// Accepts "<", "<=", "=", ">=" and ">".
  static std::optional<ColumnComparison> parse(const std::string& column, std::string_view op, const Value& constant);

  /// Returns null if the table lacks the column, or its type can't be compared with the constant.
  sql::ExprPtr as_expression(const TableSchema&) const;

  std::string column;
  sql::BinaryOperator op;
  Value constant;
};

}  // namespace quorvane::python
