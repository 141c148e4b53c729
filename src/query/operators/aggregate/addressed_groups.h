// Partitioned aggregation with direct addressing, for an integer key with many values in a narrow range. The high bits
// of a key choose a partition that fits a core's cache, and the low bits are the position of its states there. Keys are
// neither hashed nor compared.
#pragma once

#include <span>

#include "base/call_context.h"
#include "query/operators/aggregate/aggregate.h"
#include "query/operators/columns.h"
#include "query/operators/stream.h"

namespace quorvane {

/// The widest span of keys that `aggregate_by_address` takes.
inline constexpr uint64_t kMostAddresses = (1 << 24) - 2;

/// Does what `aggregate_rows` does for one key, whose values must be integers, dates or timestamps within the range, or
/// NULL. Each aggregate must have states, and no batch more than kMorselRows rows.
Stream aggregate_by_address(const Stream&, int key, IntegerRange, std::span<const Aggregate>, MemoryCharge&,
                            CallContext&);

}  // namespace quorvane
