// The narrow questions that some methods take in place of SQL: a list of columns, a set of ids, one comparison.
// Where a question doesn't suit the table there is no answer, and no error. Nothing here needs the interpreter lock.
#pragma once

#include "base/work.h"
#include "query/tree/expression.h"
#include "storage/snapshot.h"

namespace quorvane::python {

/// Counts dates and timestamps as numbers too.
inline bool holds_numbers(ColumnType type) { return traits(type).physical == PhysicalType::int64 || is_float(type); }

/// Returns the positions of the named columns, `_id` included; without names, those of `_id` and all others.
std::optional<std::vector<int>> find_columns(const TableSchema&, const std::vector<std::string>* names);

/// Returns the rows in the order of their ids, each once, or null if an id or a column is missing.
BatchPtr read_every_id(const Snapshot&, RowIds, const std::vector<std::string>* names, Work&);

/// Compares a text column with a text, or a column of numbers, dates or timestamps with a number.
struct ColumnComparison {
  /// Knows "<", "<=", "=", ">=" and ">".
  static std::optional<ColumnComparison> parse(const std::string& column, std::string_view op, const Value& constant);

  bool suits(const TableSchema&) const;
  sql::ExprPtr as_expression() const;

  std::string column;
  sql::BinaryOperator op;
  Value constant;
};

}  // namespace quorvane::python
