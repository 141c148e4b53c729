// Top n for each partition: a filter ahead of the sort of a window, for queries that only keep ROW_NUMBER() <= n.
#pragma once

#include <vector>

#include "base/call_context.h"
#include "query/operators/stream.h"
#include "query/operators/window.h"

namespace quorvane {

/// Drops rows that cannot be among the first n of their partition, and keeps the others in their order. Each batch
/// keeps the rows that reach its partitions' n-th best first key, ties included. Where that wouldn't pay, as with very
/// many partitions, all rows are kept. The context must outlive the stream.
Stream keep_partition_tops(Stream, const WindowCall&, uint64_t n, CallContext&);

}  // namespace quorvane
