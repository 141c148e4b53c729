// GROUP BY and DISTINCT pushed down into a table scan, where they work on the encoded columns. This translates slots
// and bound expressions into what the runners of storage/aggregate/ take, and their tallies back into columns.
//
// These functions return nothing, and have then evaluated no row, if the rows are no longer a scan or no runner can
// serve them. Results are those of `aggregate_rows` and `distinct_rows`, but for the last bits of grouped float sums.
#pragma once

#include <optional>
#include <span>

#include "query/executor/select/relation.h"

namespace quorvane {

/// Returns a row for each group, with the keys and the results of the aggregates.
std::optional<Relation> group_scan(Relation&, const Slots& keys, std::span<const BoundAggregate>, RunState&);

/// Returns the distinct values of the keys, and no other column. It may stop once it has `enough`.
std::optional<Relation> distinct_scan(Relation&, const Slots& keys, uint64_t enough, RunState&);

/// Returns the UNION of scans of the same columns of one snapshot, under the slots of the first.
std::optional<Relation> union_of_scans(std::span<Relation>, RunState&);

enum class ScanRunner { totals, fused_pass, bitsets, per_group_filter };

/// Counts how often a runner has answered in this process. Tests use it.
uint64_t times_run(ScanRunner);

}  // namespace quorvane
