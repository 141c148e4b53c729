// The table scan as the source of a pipeline.
#pragma once

#include <vector>

#include "query/operators/stream.h"
#include "storage/scan/scan.h"

namespace quorvane {

enum class ScanBatches {
  small,           // A few thousand rows, which stay in the cache while expressions work on them.
  whole_segments,  // For grouping, which gains from every repeated key within a batch.
};

/// Returns columns of the rows that pass, with one morsel for each of the scan's. Text may come as a dictionary, which
/// is the same throughout a morsel. The stream keeps the scan's snapshot alive; its context must outlive the stream.
Stream scan_table(SnapshotPtr, Scan, std::vector<int> columns, ScanBatches);

}  // namespace quorvane
