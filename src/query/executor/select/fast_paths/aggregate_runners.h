// The runners of the aggregate fast paths. Each replaces GROUP BY or DISTINCT, and leaves HAVING, ORDER BY and LIMIT to
// the generic pipeline.
#pragma once

#include "query/executor/select/fast_paths/fast_paths.h"

namespace quorvane {

using SelectRunner = std::optional<Relation>(const SelectCall&);

/// SELECT DISTINCT by bitsets.
SelectRunner run_distinct_bitsets;

/// Totals, the fused pass and bitsets, as the aggregates need. It declines if they can't compute them all.
SelectRunner run_on_encoded_columns;

/// The same, but with hash aggregation where those decline: for keys of a wide span, and for many distinct texts.
SelectRunner run_on_encoded_columns_or_hash;

/// These two are `run_on_encoded_columns`, but give the stage another name if no row has passed WHERE.
SelectRunner run_text_filter;
SelectRunner run_top_groups;

/// These two turn WHERE into a set of accepted texts, and count the rows that have one.
SelectRunner run_text_function_count;
SelectRunner run_exists_count;

/// Aggregates as it scans, on as many workers as it is granted lanes. It declines if VREL_BATCH_SCAN is 0.
SelectRunner try_batched_group_by;

/// The generic pipeline, but with hash aggregation alone if VREL_BATCH_SCAN is 0.
SelectRunner run_scan_then_group;

}  // namespace quorvane
