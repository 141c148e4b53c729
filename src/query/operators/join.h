// Joins of every kind, as pairs of rows: match by keys, keep by the rest of ON, pad, gather.
//
// One side is read at once and indexed; the other streams through, piece by piece, and gives the
// order. That is the left side, except in a RIGHT join and in an INNER join with keys whose right
// side has more than twice the rows. A row's partners follow each other in their own order, a row
// without any stays in its place, and a FULL join ends with the right rows that are left over.
//
// Keys are equal as KeyIndex says. Without keys every row meets every row: that is a cross join or,
// with a condition, a join without equality. Pairs are made in blocks, never all at once.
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
  std::vector<int> keys;    // The two sides have equally many.
  std::vector<int> tested;  // Lists the columns that the condition reads.
  std::vector<int> output;  // Is empty on the right of `semi` and `anti`.
};

/// Tests pairs of rows: the `tested` columns of the left side, then those of the right. Sets the bits of the pairs
/// that pass in a cleared bitmap. Runs in pool tasks, on at most kMorselRows pairs at a time.
using JoinCondition = std::function<void(const BatchPtr& pairs, uint64_t* bits)>;

struct Join {
  JoinKind kind = JoinKind::inner;
  JoinSide left;
  JoinSide right;
  JoinCondition condition = nullptr;
  bool keeps_left_order = false;  // An INNER join then streams the left side however large the right is.
};

/// Returns the `output` columns of the left side, then those of the right. The stream refers to `work`.
Stream join_rows(Join, CallContext& context);

/// Returns the same rows and charges 8 bytes for each. Whoever is going to hold the rows of a join, to collect or to
/// sort them, reads them through this, so that a join that explodes meets the budget. The stream refers to `charge`.
Stream charge_pairs(Stream, MemoryCharge& charge);

}  // namespace quorvane
