// Turns a place in a sort order into a predicate, which zone maps and the encoded chunks answer like any other.
#pragma once

#include "base/arrow.h"
#include "data/schema.h"
#include "data/sort_key.h"
#include "storage/scan/filter.h"

namespace quorvane {

/// Whether the rows that equal a threshold pass it.
enum class Ties : bool { pass, fail };

/// Tells whether a predicate can compare the column's values, which is so for all but blobs and vectors.
bool has_thresholds(const TableSchema&, int column);

/// Returns the predicate that exactly those rows pass which the key sorts before `value`, an array of one row.
ColumnPredicate threshold_of(const ArrayPtr& value, SortKey, Ties);

}  // namespace quorvane
