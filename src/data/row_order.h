// The order of rows by sort keys, for ORDER BY, top k and windows alike. Rows that are equal in all
// keys keep their order. Works in parallel where there are many rows.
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

/// Has one element for each place of the order.
struct RowOrder {
  PoolVector<uint32_t> rows;
  PoolVector<Tie> ties;
};

/// Returns the first `limit` places of the batch's rows.
RowOrder order_rows(const arrow::RecordBatch&, std::span<const SortKey>, uint64_t limit, CallContext&);

}  // namespace quorvane
