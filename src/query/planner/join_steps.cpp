#include "query/planner/join_steps.h"

#include <algorithm>

namespace quorvane {
namespace {

/// Adds a test on pairs, unless some value that it reads needs both sides, as a subquery may.
void add_test(JoinStep& step, const BoundPtr& condition, size_t right, const SourceMap& map) {
  Slots left_read, right_read;
  bool needs_both = false;
  for (Slot slot : columns_read(*condition)) {
    const SourceSet sources = map.sources_read({slot});
    const bool reads_right = std::ranges::binary_search(sources, right);
    needs_both |= reads_right && sources.size() > 1;
    (reads_right ? right_read : left_read).push_back(slot);
  }
  if (needs_both || condition->needs_all_rows() || !step.apart.empty()) return step.apart.push_back(condition);
  step.on_pairs.push_back(condition);
  step.left_tested = slot_union(std::move(step.left_tested), left_read);
  step.right_tested = slot_union(std::move(step.right_tested), right_read);
}

void add_condition(JoinStep& step, const BoundPtr& condition, size_t right, const SourceMap& map, SlotTable& slots) {
  const auto operands = map.key_operands(*condition, right);
  if (!operands) return add_test(step, condition, right, map);
  step.left_keys.push_back(slots.computing(operands->first));
  step.right_keys.push_back(slots.computing(operands->second));
}

}  // namespace

Slots JoinStep::slots_read() const {
  return slot_union(slot_union(slot_union(left_keys, right_keys), slot_union(left_tested, right_tested)),
                    quorvane::slots_read(apart));
}

JoinStep plan_outer_step(const PlannedSource& source, size_t right, const SourceMap& map, SlotTable& slots) {
  JoinStep step{source.kind};
  for (const BoundPtr& condition : source.on) add_condition(step, condition, right, map, slots);
  for (const BoundPtr& condition : source.on_last) add_test(step, condition, right, map);
  return step;
}

std::vector<JoinStep> plan_inner_steps(std::span<const size_t> order, const Conditions& conditions,
                                       const SourceMap& map, SlotTable& slots) {
  std::vector<size_t> step_of(order.size());
  for (size_t step = 0; step < order.size(); ++step) step_of[order[step]] = step;
  std::vector<JoinStep> steps(order.size() - 1);
  for (const BoundPtr& condition : conditions) {
    size_t step = 0;
    for (size_t source : map.sources_read(*condition)) step = std::max(step, step_of[source]);
    add_condition(steps[step - 1], condition, order[step], map, slots);
  }
  return steps;
}

}  // namespace quorvane
