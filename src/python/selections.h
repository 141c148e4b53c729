// The simple queries that some methods take in place of SQL: a list of columns, a set of ids, one comparison.
// One that doesn't match the table's schema gives no result, and no error. Nothing here needs the interpreter lock.
#pragma once

#include "base/call_context.h"
#include "query/ast/expression.h"
#include "query/executor/direct_read.h"

namespace quorvane::python {

inline bool is_time(ColumnType type) { return type == ColumnType::date || type == ColumnType::timestamp; }

/// Counts dates and timestamps as numbers too.
inline bool holds_numbers(ColumnType type) { return traits(type).physical == PhysicalType::int64 || is_float(type); }

/// A few rows as plain values. Building Arrow arrays for them would cost more than finding them.
struct PlainRows {
  static constexpr uint64_t kMostRows = 16;

  SchemaPtr schema;
  std::vector<int> columns;
  std::vector<Value> cells;  // Row after row.
};

/// Exactly one row, which becomes a dict.
struct SingleRow : PlainRows {};

PlainRows read_plain_rows(const FoundRows&);

/// Returns nothing if the row or a column is missing.
std::optional<SingleRow> read_row(const Snapshot&, RowId, const std::vector<std::string>* names);

/// Returns all columns of those of the rows that exist, in the given order. Returns null if no id is given.
BatchPtr read_whole_rows(const Snapshot&, const RowIds&, CallContext&);

/// Returns the rows in the order of their ids, each once, or null if an id or a column is missing.
BatchPtr read_every_id(const Snapshot&, RowIds, const std::vector<std::string>* names, CallContext&);

/// Accepts "<", "<=", "=", ">=" and ">".
std::optional<ColumnComparison> parse_comparison(const std::string& column, std::string_view op, const Value& constant);

/// Returns the condition that passes the same rows as `predicate_of`, or null where that returns nothing.
sql::ExprPtr as_expression(const ColumnComparison&, const TableSchema&);

}  // namespace quorvane::python
