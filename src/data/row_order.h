// A stable sort of rows by several keys, for ORDER BY, top k and windows. It is a radix sort over normalised keys, and
// runs in parallel on large inputs.
#pragma once

#include <cstdint>
#include <span>

#include "base/arrow.h"
#include "base/call_context.h"
#include "base/pool_vector.h"
#include "data/row_selection.h"
#include "data/sort_key.h"

namespace quorvane {

/// Says in which keys a row equals the one before it.
enum class Tie : uint8_t { none, first_key, all_keys };

/// The sorted row numbers, and for each of them how it ties with the one before.
struct RowOrder {
  PoolVector<uint32_t> rows;
  PoolVector<Tie> ties;
};

/// Returns the first `limit` rows of the batch in sort order.
RowOrder order_rows(const arrow::RecordBatch&, std::span<const SortKey>, uint64_t limit, CallContext&);

}  // namespace quorvane
