// Totals, also known as small materialised aggregates: the count, sum, minimum and maximum of a column in each morsel
// of a segment. They are computed from the data at first use and stay cached on the segment. They describe the stored
// cells, whatever deletions and patches a snapshot has.
#pragma once

#include <span>
#include <vector>

#include "compute/aggregate_rules.h"
#include "storage/scan/segment_reader.h"

namespace quorvane {

/// Tells whether a column has totals: it holds numbers, dates, timestamps or booleans.
bool has_totals(const TableSchema&, int column);

/// Returns one tally for each morsel of the reader's segment.
std::span<const Tally> segment_totals(SegmentReader&, int column);

/// Returns the number of NULLs in each morsel of the reader's segment, for a column of any type.
std::span<const uint32_t> segment_null_counts(SegmentReader&, int column);

/// Returns the tally of all stored cells of a column that has totals.
Tally stored_tally(const Snapshot&, int column, CallContext&);

/// Tells whether any stored cell of a column is NULL.
bool has_stored_nulls(const Snapshot&, int column, CallContext&);

/// Tells whether a column holds integers, dates or timestamps that ascend through the whole table, without NULLs and
/// patches.
bool integers_ascend(const Snapshot&, int column, CallContext&);

/// Returns the tallies of columns that have totals, over a table without deleted rows and patches. The figures of the
/// row groups come from the ".stats" file where it has them and they are exact; those that it lacks are added to it.
std::vector<Tally> mmap_whole_column_aggregates(const Snapshot&, std::span<const int> columns, CallContext&);

}  // namespace quorvane
