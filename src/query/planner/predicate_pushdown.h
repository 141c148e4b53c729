// Predicate pushdown for a SELECT with several sources: each condition of ON and WHERE goes to the earliest place that
// can test it without changing the result. Outer joins whose padded rows would be dropped anyway become inner joins.
//
// The order of inner joins stays open here, because it depends on sizes that are known only when the query runs.
#pragma once

#include <vector>

#include "query/binder/source_map.h"
#include "query/session/executor_context.h"

namespace quorvane {

struct PlannedSource {
  JoinKind kind;
  Conditions filters = {};           // Tested on the source's own rows.
  Conditions subquery_filters = {};  // Likewise, but so costly that they may as well wait until after its joins.
  // Unless the join is an inner one, these decide which rows match:
  Conditions on = {};
  Conditions on_last = {};  // Tested only on the pairs that pass `on`.
};

/// Sources that may be joined in any order. The first member is the result of all sources up to `head`, the others are
/// the inner joins that follow it.
struct JoinGroup {
  size_t head, end;
  Conditions conditions = {};  // Each is tested as soon as the members that it reads are joined.
  Conditions last = {};        // Tested in this order once all are.
};

/// Says that a row of one source matters only if its column `to` has a value of the column `from` of another.
struct KeyFlow {
  Slot from, to;

  auto operator<=>(const KeyFlow&) const = default;
};

struct JoinPlan {
  std::vector<PlannedSource> sources;
  std::vector<JoinGroup> groups;
  std::vector<KeyFlow> key_flows;  // Sorted.
};

/// Moves conditions that can fail only if the context allows speculation, and then notes that it has.
JoinPlan push_where_to_sources(const BoundSelect&, const SourceMap&, const SlotTable&, ExecutorContext&);

/// Tells whether evaluating the expression earlier, and so on other rows or less often, could change its values.
inline bool must_stay(const BoundExpr& expr) { return expr.is_volatile() || expr.needs_all_rows(); }

inline bool pads_left_side(JoinKind kind) { return kind == JoinKind::right || kind == JoinKind::full; }
inline bool pads_right_side(JoinKind kind) { return kind == JoinKind::left || kind == JoinKind::full; }

}  // namespace quorvane
