// What ANALYZE found about a table. It holds until the table changes, and is only ever a help: statistics that cannot
// be written or read are no error.
#pragma once

#include <memory>

#include "storage/statistics/statistics_file.h"
#include "storage/table/table.h"

namespace quorvane {

/// Reads every row of the snapshot and describes every column, `_id` included. It holds a segment's column for each
/// lane and the samples: distinct and common values are counted in every row up to 200,000 rows, and in fewer above.
TableStats collect_table_stats(const Snapshot&, CallContext&);

/// Stamps statistics with the time and the size of the table, and keeps them unless `snapshot` is outdated already.
void store_table_stats(Table&, const Snapshot& snapshot, TableStats);

/// Returns null if there are none, or if the table has changed since.
std::shared_ptr<const TableStats> load_table_stats(Table&);

}  // namespace quorvane
