// Reads that go straight to a scan, for callers that have names and constants instead of a bound query. What doesn't
// suit the table's schema gives no result and no error.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "query/session/query_signature.h"
#include "storage/scan/scan.h"

namespace quorvane {

/// Returns the position of a column, or kIdColumn.
std::optional<int> find_column(const TableSchema&, std::string_view name);

/// Returns the positions of the named columns; without names, those of `_id` and all others.
std::optional<std::vector<int>> find_columns(const TableSchema&, const std::vector<std::string>* names);

/// Compares a text column with a text, or a column of numbers, dates, timestamps or booleans (0 and 1) with a number.
/// Nothing is rounded.
std::optional<ColumnPredicate> predicate_of(const ColumnComparison&, const TableSchema&);

/// Rows that have been found, and whose columns are still to be read.
struct FoundRows {
  SnapshotPtr snapshot;
  std::vector<int> columns;
  std::vector<Selection> rows;

  BatchPtr to_batch(CallContext& context) const { return gather(*snapshot, rows, columns, context); }
};

}  // namespace quorvane
