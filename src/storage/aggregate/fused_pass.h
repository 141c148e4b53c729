// Filtering, grouping and aggregating in one pass over the encoded columns. For each block of 1,024 passing rows it
// computes a slot for each row and updates dense accumulator arrays; no column is ever materialised.
//
// It serves every state of a table. Its results have the same bits on any number of workers, with cold or warm caches:
// work is cut by rows, and partial results are merged in table order.
#pragma once

#include <optional>
#include <vector>

#include "storage/aggregate/aggregate_spec.h"
#include "storage/aggregate/distinct_bitsets.h"
#include "storage/aggregate/group_key.h"
#include "storage/scan/scan.h"

namespace quorvane {

inline constexpr uint64_t kMostGroupSlots = 200'000;

struct FusedQuery {
  std::vector<GroupKey> keys = {};
  std::vector<AggregateSpec> aggregates = {};
  ComputeColumns compute = nullptr;
  std::vector<GroupKey> distinct = {};  // Their distinct values are collected for each group.
  /// What `extract_group_filter` has taken from the scan's filter for the first key. Rows must pass it too.
  std::optional<Filter> group_filter = std::nullopt;
};

/// The groups, in the order of their first rows. Without keys there is one, even without rows.
struct FusedGroups {
  std::vector<uint32_t> slots;
  std::vector<ArrayPtr> keys = {};               // Utf8, Float64, or Int64 for all else.
  std::vector<std::vector<Tally>> tallies = {};  // By aggregate and group. Only the parts that were needed are valid.
  std::vector<DistinctBitsets> distinct = {};
};

/// Returns nothing, before it evaluates any row, if a key has no codes or there would be too many slots.
std::optional<FusedGroups> fused_filter_group_aggregate(const Scan&, const FusedQuery&);

}  // namespace quorvane
