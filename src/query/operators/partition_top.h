// Top n for each partition: a filter ahead of the sort of a window, for queries that only keep ROW_NUMBER() <= n.
#pragma once

#include <vector>

#include "base/call_context.h"
#include "query/operators/stream.h"
#include "query/operators/window.h"

namespace quorvane {

/// Drops rows that cannot be among the first n of their partition, and keeps the others in their order: those that
/// reach the n-th best first key known so far, ties included. Where that wouldn't pay, as with very many partitions,
/// all rows are kept. Each morsel may be asked for only once, and the context must outlive the stream.
Stream keep_partition_tops(Stream, const WindowCall&, uint64_t n, CallContext&);

}  // namespace quorvane
