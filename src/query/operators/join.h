// The hash join, for every kind of join: match by keys, filter by the rest of ON, pad with NULLs, gather the columns.
//
// The build side is held and indexed; the probe side streams through, morsel by morsel, and decides the order of the
// output. The matches of a probe row come in build order, an unmatched row stays in its place, and a FULL join ends
// with the unmatched build rows.
//
// KeyIndex defines equality of keys. Without keys every row matches every row, which gives a cross join or, with a
// condition, a nested-loop join. Pairs of rows are made in blocks of bounded size, never all at once.
#pragma once

#include <functional>
#include <vector>

#include "base/call_context.h"
#include "query/operators/stream.h"

namespace quorvane {

class JoinMemory;

enum class JoinKind { inner, left, right, full, semi, anti };

struct JoinColumns {
  std::vector<int> keys;    // Both sides have the same number.
  std::vector<int> tested;  // The columns that the condition reads.
  std::vector<int> output;  // Empty on the build side of `semi` and `anti`.
};

/// Tests pairs of rows: the `tested` columns of the probe side, then those of the build side. Sets the bits of the
/// pairs that pass in a cleared bitmap. Runs in pool tasks, on at most kMorselRows pairs at a time.
using JoinCondition = std::function<void(const BatchPtr& pairs, uint64_t* bits)>;

struct Join {
  JoinKind kind = JoinKind::inner;  // The probe side is the left one. For `right`, swap the sides of a `left` join.
  Stream probe_rows;
  JoinColumns probe;
  BatchPtr build_rows;
  JoinColumns build;
  JoinCondition condition = nullptr;
  double expected_probe_rows = 0;  // Decides how much preparation of the build side pays.
};

struct JoinOutput {
  Stream rows;  // The `output` columns of the probe side, then those of the build side.
  bool has_unique_build_keys;
};

/// A FULL join runs at once, and charges its output to `memory`. The context must outlive the stream.
JoinOutput join_rows(Join, JoinMemory& memory, CallContext&);

/// Counts the output rows of an inner or left join that has no condition, without making pairs. The count saturates.
int64_t count_join_rows(const Join&, CallContext&);

}  // namespace quorvane
