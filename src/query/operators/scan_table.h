// The start of a chain of operators that reads a table.
#pragma once

#include <vector>

#include "query/operators/stream.h"
#include "storage/scan/scan.h"

namespace quorvane {

enum class ScanBatches {
  small,           // Have some thousand rows, which stay in the cache while expressions work on them.
  whole_segments,  // Suit grouping, which gains from every repeated key within a batch.
};

/// Returns columns of the rows that pass, with a piece for each segment.
/// Text may come as a dictionary, which is the same throughout a piece. The work must outlive the stream.
Stream scan_table(SnapshotPtr, std::vector<int> columns, const Filter&, ResidualPredicate, ScanBatches, CallContext&);

}  // namespace quorvane
