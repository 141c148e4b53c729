// The order of inner joins, as a left-deep pipeline: one source streams through, and each further one is a build side.
//
// Up to eight joins, dynamic programming over the subsets finds the cheapest order; beyond that a greedy search always
// adds the cheapest next source. A cross product is made only when no key connects any source to those joined so far.
#pragma once

#include <span>
#include <vector>

#include "query/binder/source_map.h"

namespace quorvane {

/// An equality by which a source can be joined once some others are.
struct JoinEdge {
  SourceSet needs;
  BoundPtr key;              // The operand of the source itself.
  double selectivity = 0.1;  // The share of the source's rows that one value of the key matches.
};

struct JoinNode {
  double rows = 0;
  std::vector<JoinEdge> edges = {};
};

/// Returns a node for each source, with the edges that the conditions give it.
std::vector<JoinNode> join_graph(size_t sources, const Conditions&, const SourceMap&);

/// Tells whether the written order may stay: there are no keys to order by, or no join has more than `few_rows`.
bool is_fine_as_written(std::span<const JoinNode>, double few_rows);

/// Returns all sources in the order in which they are best joined, starting with `first`.
std::vector<size_t> order_join_clauses(std::span<const JoinNode>, size_t first);

}  // namespace quorvane
