// Streaming aggregation, for rows whose equal keys are adjacent. Each batch is cut into runs of one key and aggregated
// by itself, and only the groups at the borders of batches are merged. Nothing is hashed.
#pragma once

#include <span>

#include "base/call_context.h"
#include "query/operators/aggregate/aggregate.h"
#include "query/operators/stream.h"

namespace quorvane {

/// Does what `aggregate_rows` does for one key. The key must hold integers, dates or timestamps, ascend, and have no
/// NULL. Each aggregate must have states.
Stream aggregate_sorted_rows(const Stream&, int key, std::span<const Aggregate>, MemoryCharge&, CallContext&);

}  // namespace quorvane
