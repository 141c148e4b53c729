// The fast paths for ORDER BY with LIMIT on one table. The generic pipeline reaches the same kernels for every other
// shape and table state, through `Relation::sort`.
#pragma once

#include "query/executor/select/fast_paths/fast_paths.h"

namespace quorvane {

/// SELECT a, b FROM t ORDER BY a, b LIMIT n OFFSET m, where `a` has few values.
bool pages_by_two_columns(const SelectCall&);
std::optional<Relation> try_deep_offset(const SelectCall&);

/// Ranges under AND, ORDER BY number columns, LIMIT.
bool sorts_ranges_by_numbers(const SelectCall&);
std::optional<Relation> try_fast_numeric_filter_topk(const SelectCall&);

/// WHERE x IS NOT NULL ORDER BY x … LIMIT.
bool sorts_by_not_null_column(const SelectCall&);
std::optional<Relation> try_fast_not_null_topk(const SelectCall&);

/// ORDER BY LENGTH(s) [, a number column] LIMIT.
bool sorts_by_length(const SelectCall&);

}  // namespace quorvane
