// The hash join, for every kind of join: match by keys, filter by the rest of ON, pad with NULLs, gather the columns.
//
// The build side is read at once and indexed; the probe side streams through, morsel by morsel, and decides the order
// of the output. The probe side is the left one, except in a RIGHT join and in an INNER join with keys whose right side
// has more than twice the rows. The matches of a probe row come in build order, an unmatched row stays in its place,
// and a FULL join ends with the unmatched right rows.
//
// KeyIndex defines equality of keys. Without keys every row matches every row, which gives a cross join or, with a
// condition, a nested-loop join. Pairs of rows are made in blocks, never all at once.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "base/call_context.h"
#include "query/operators/stream.h"

namespace quorvane {

enum class JoinKind { inner, left, right, full, semi, anti };

struct JoinSide {
  Stream rows;
  std::vector<int> keys;    // Both sides have the same number.
  std::vector<int> tested;  // The columns that the condition reads.
  std::vector<int> output;  // Empty on the right of `semi` and `anti`.
};

/// Tests pairs of rows: the `tested` columns of the left side, then those of the right. Sets the bits of the pairs
/// that pass in a cleared bitmap. Runs in pool tasks, on at most kMorselRows pairs at a time.
using JoinCondition = std::function<void(const BatchPtr& pairs, uint64_t* bits)>;

struct Join {
  JoinKind kind = JoinKind::inner;
  JoinSide left;
  JoinSide right;
  JoinCondition condition = nullptr;
  bool keeps_left_order = false;  // An INNER join then probes with the left side, however large the right is.
};

/// Returns the `output` columns of the left side, then those of the right. The context must outlive the stream.
Stream join_rows(Join, CallContext& context);

/// Passes the rows on and charges 8 bytes for each. An operator that materialises a join's output reads it through
/// this, so that an exploding join hits the memory budget. The charge must outlive the stream.
Stream charge_pairs(Stream, MemoryCharge& charge);

}  // namespace quorvane
