// Reduces the sources of a join by each other's keys before any of them is joined (predicate transfer).
//
// The smallest source is read first, and a filter of its keys goes into the scan of every source that must match them,
// directly or through others. That makes those smaller, and the next smallest follows. The largest is never read here.
#pragma once

#include <map>
#include <span>

#include "query/executor/select/relation.h"
#include "query/planner/predicate_pushdown.h"

namespace quorvane {

/// A source of a join, or the result of some of them.
struct JoinInput {
  Relation rows;
  Slots columns;  // Those that the rest of the query reads. A scan may still have to compute some.
  double size;    // Estimated rows.
  /// For the columns that a key filter has been tried on, about how many distinct values are left.
  std::map<Slot, double> distinct_keys = {};
};

/// Takes one input for each source of the map.
void push_key_filters(std::span<JoinInput>, std::span<const KeyFlow>, const SourceMap&, RunState&);

}  // namespace quorvane
