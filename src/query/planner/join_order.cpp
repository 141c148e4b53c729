#include "query/planner/join_order.h"

#include <algorithm>

#include "query/expressions/comparison.h"

namespace quorvane {
namespace {

constexpr size_t kMostExhaustiveJoins = 8;
constexpr double kCostPerOutputRow = 0.01;
constexpr double kMostRows = 1e150;  // Keeps the product of two sizes finite.

/// The joins of some of the sources.
struct PartialPlan {
  double rows = 0;
  double cost = 0;
  std::vector<size_t> order = {};
};

/// One more join.
struct Extension {
  size_t source;
  double rows, cost;
};

double bounded(double rows) { return std::clamp(rows, 1.0, kMostRows); }

/// Returns the joins that may come next.
std::vector<Extension> extensions_of(const PartialPlan& plan, std::span<const JoinNode> nodes) {
  std::vector<bool> is_joined(nodes.size());
  for (size_t source : plan.order) is_joined[source] = true;
  std::vector<Extension> by_key, by_product;
  for (size_t source = 0; source < nodes.size(); ++source) {
    if (is_joined[source]) continue;
    const double own_rows = bounded(nodes[source].rows);
    double rows = plan.rows * own_rows;
    bool has_key = false;
    for (const JoinEdge& edge : nodes[source].edges) {
      if (!std::ranges::all_of(edge.needs, [&](size_t other) { return is_joined[other]; })) continue;
      has_key = true;
      rows *= edge.selectivity;
    }
    rows = bounded(rows);
    (has_key ? by_key : by_product)
        .push_back({source, rows, plan.cost + plan.rows + own_rows + kCostPerOutputRow * rows});
  }
  return by_key.empty() ? by_product : by_key;
}

PartialPlan extended(PartialPlan plan, const Extension& next) {
  plan.order.push_back(next.source);
  return {next.rows, next.cost, std::move(plan.order)};
}

PartialPlan search_subsets(const PartialPlan& start, std::span<const JoinNode> nodes) {
  std::vector<PartialPlan> best(size_t{1} << nodes.size());  // By the bit mask of the joined sources.
  best[size_t{1} << start.order.front()] = start;
  for (size_t joined = 0; joined < best.size(); ++joined) {
    if (best[joined].order.empty()) continue;
    for (const Extension& next : extensions_of(best[joined], nodes)) {
      PartialPlan& known = best[joined | size_t{1} << next.source];
      if (known.order.empty() || next.cost < known.cost) known = extended(best[joined], next);
    }
  }
  return best.back();
}

PartialPlan search_greedily(PartialPlan plan, std::span<const JoinNode> nodes) {
  // Every source is built sooner or later. What a choice changes is the rows that the next join has to probe with.
  while (plan.order.size() < nodes.size()) {
    const Extension cheapest = std::ranges::min(extensions_of(plan, nodes), {}, &Extension::rows);
    plan = extended(std::move(plan), cheapest);
  }
  return plan;
}

}  // namespace

std::vector<JoinNode> join_graph(size_t sources, const Conditions& conditions, const SourceMap& map) {
  std::vector<JoinNode> nodes(sources);
  for (const BoundPtr& condition : conditions) {
    if (!is_equality(*condition)) continue;
    for (size_t source : map.sources_read(*condition))
      if (const auto operands = map.key_operands(*condition, source))
        nodes[source].edges.push_back({map.sources_read(*operands->first), operands->second});
  }
  return nodes;
}

bool is_fine_as_written(std::span<const JoinNode> nodes, double few_rows) {
  double rows = 1;
  for (size_t source = 0; source < nodes.size(); ++source) {
    auto is_ready = [&](const JoinEdge& edge) { return edge.needs.back() < source; };
    const double own_rows = bounded(nodes[source].rows);
    rows = bounded(std::ranges::any_of(nodes[source].edges, is_ready) ? std::max(rows, own_rows) : rows * own_rows);
  }
  return rows <= few_rows || std::ranges::all_of(nodes, [](const JoinNode& node) { return node.edges.empty(); });
}

std::vector<size_t> order_join_clauses(std::span<const JoinNode> nodes, size_t first) {
  const PartialPlan start{bounded(nodes[first].rows), 0, {first}};
  return (nodes.size() - 1 <= kMostExhaustiveJoins ? search_subsets(start, nodes) : search_greedily(start, nodes))
      .order;
}

}  // namespace quorvane
