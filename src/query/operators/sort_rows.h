// Sorting, for ORDER BY and DISTINCT ON. The order is total (see SortKey), and rows that are equal
// in all keys stay in the order in which they came.
#pragma once

#include <span>

#include "base/call_context.h"
#include "data/row_selection.h"
#include "data/sort_key.h"
#include "query/operators/stream.h"

namespace quorvane {

/// Returns the first `limit` rows in the order of the keys, with all columns and no dictionary.
/// Under a limit this is a top-k: no morsel keeps more rows than that.
BatchPtr sort_rows(const Stream&, std::span<const SortKey>, uint64_t limit, CallContext&);

}  // namespace quorvane
