// Point and range lookups in a table's secondary indexes.
//
// A lookup returns the rows that a scan would find, in key order, where NaN equals itself and sorts after all numbers.
// An empty optional means that no index applies, not that no row matches: the columns have no index, or a value is NULL
// or cannot be converted to its column's type. A lookup also gives up if it would find more than `most` rows.
#pragma once

#include <map>
#include <optional>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "data/row_selection.h"
#include "storage/scan/filter.h"
#include "storage/table/table.h"

namespace quorvane {

/// A lookup of the rows that equal one of the values, value by value, or of those within a range.
using IndexLookup = std::variant<OneOf<Value>, Range<Value>>;

/// The values that columns are known to equal.
using KnownValues = std::map<std::string, Value>;

struct ColumnRange {
  std::string column;
  Range<Value> range;
};

std::optional<RowIds> index_lookup_predicate(Table&, const SnapshotPtr&, const std::string& column, const IndexLookup&,
                                             CallContext&, uint64_t most = kNoLimit);

/// Uses the index over exactly these columns, two or more, whose values are all known.
std::optional<RowIds> index_lookup_full_key(Table&, const SnapshotPtr&, std::span<const std::string> columns,
                                            const KnownValues&, CallContext&, uint64_t most = kNoLimit);

/// Uses the index over exactly these columns, of which the first but not all are known. The range counts only if its
/// column is the first unknown one. A hash index then declines; else it answers with ascending ids.
std::optional<RowIds> index_lookup_prefix(Table&, const SnapshotPtr&, std::span<const std::string> columns,
                                          const KnownValues&, const std::optional<ColumnRange>&, CallContext&,
                                          uint64_t most = kNoLimit);

}  // namespace quorvane
