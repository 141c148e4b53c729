// The start of a chain of operators that reads a table.
#pragma once

#include <vector>

#include "query/executor/operators/stream.h"
#include "storage/scan/scan.h"

namespace quorvane {

/// Returns columns of the rows that pass, in batches of some thousand rows and with a piece for each segment.
/// Text may come as a dictionary, which is the same throughout a piece. The work must outlive the stream.
Stream scan_table(SnapshotPtr, std::vector<int> columns, const Filter&, RowTest, Work&);

}  // namespace quorvane
