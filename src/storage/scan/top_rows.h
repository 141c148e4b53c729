// ORDER BY with LIMIT on a scan. Only the sort keys are read, and the result is exactly that of a full stable sort.
#pragma once

#include <span>
#include <vector>

#include "data/sort_key.h"
#include "storage/scan/scan.h"

namespace quorvane {

/// Whether the first key sorts by its column's values, or by the number of characters in them.
enum class FirstKey { value, length };

/// Returns the `limit` passing rows that come first by the keys, which name columns of the table; among equals the
/// earlier row wins. They are returned in the order of the table, so a stable sort by the same keys is still to do.
std::vector<Selection> top_rows(const Scan&, std::span<const SortKey>, uint64_t limit, FirstKey = FirstKey::value);

}  // namespace quorvane
