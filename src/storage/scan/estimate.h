// Cardinality estimates from zone maps. They read no rows and ignore patches, so they may only guide a choice.
#pragma once

#include <cstdint>

#include "storage/scan/filter.h"
#include "storage/snapshot/snapshot.h"

namespace quorvane {

struct ZoneMapEstimate {
  bool has_zones = false;       // Some segment has a zone map for the column.
  uint64_t candidate_rows = 0;  // The live rows of the segments that their zone maps don't rule out.
  uint64_t live_rows = 0;
  uint32_t candidate_segments = 0;
  uint32_t segments = 0;
};

/// Estimates how much of a column of numbers, dates or timestamps lies between two closed bounds.
ZoneMapEstimate zone_map_range_estimate(const Snapshot&, int column, double low, double high);

inline constexpr uint64_t kUnknownRows = UINT64_MAX;

/// These estimate how many rows pass, or return kUnknownRows. A listed value counts as one row.
uint64_t backend_estimate_filter_rows(const Snapshot&, const ColumnPredicate&);
uint64_t backend_estimate_filter_rows(const Snapshot&, const Filter&);

}  // namespace quorvane
