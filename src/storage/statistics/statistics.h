// The table statistics that ANALYZE collects. They are valid until the table changes, and are only advisory: failing to
// write or read them is no error.
#pragma once

#include <memory>

#include "storage/statistics/statistics_file.h"
#include "storage/table/table.h"

namespace quorvane {

/// Scans the snapshot and describes every column, `_id` included. It holds one segment's column for each worker, and
/// the samples: distinct and common values are counted exactly up to 200,000 rows, and estimated from a sample above.
TableStats collect_table_stats(const Snapshot&, CallContext&);

/// Stamps statistics with the time and the size of the table, and keeps them unless `snapshot` is outdated already.
void store_table_stats(Table&, const Snapshot& snapshot, TableStats);

/// Returns null if there are none, or if the table has changed since.
std::shared_ptr<const TableStats> load_table_stats(Table&);

/// Runs steps that move rows between the table's files and change none, and stamps valid statistics anew afterwards.
/// The caller holds the table's lock.
void keeping_table_stats(Table&, FunctionRef<void()> reorganize);

}  // namespace quorvane
