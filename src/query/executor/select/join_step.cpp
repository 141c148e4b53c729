#include "query/executor/select/join_step.h"

#include <arrow/record_batch.h>

#include "base/bits.h"
#include "query/expressions/evaluate.h"
#include "query/expressions/logic.h"
#include "query/operators/columns.h"
#include "query/operators/key_index.h"

namespace quorvane {
namespace {

/// Holds the build side and takes the stream of the other. Only the slots remain in the two relations.
Join prepare_join(Relation& left, Relation& right, const JoinStep& step, ProbeSide probe, const Slots& later,
                  Execution& execution) {
  auto columns_of = [&](Relation& side, const Slots& keys, const Slots& tested) {
    execution.compute_slots(side, slot_union(keys, tested), later);
    return JoinColumns{side.positions(keys), side.positions(tested),
                       side.positions(execution.required_columns(side, later))};
  };
  Join join{.kind = step.kind == JoinKind::right ? JoinKind::left : step.kind,
            .probe = columns_of(left, step.left_keys, step.left_tested),
            .build = columns_of(right, step.right_keys, step.right_tested),
            .expected_probe_rows = probe.estimated_rows};
  if (probe.is_right) std::swap(join.probe, join.build);
  join.build_rows = (probe.is_right ? left : right).hold_for_join();
  join.probe_rows = (probe.is_right ? right : left).take_stream();
  if (step.on_pairs.empty()) return join;

  Slots tested =
      probe.is_right ? slot_list(step.right_tested, step.left_tested) : slot_list(step.left_tested, step.right_tested);
  join.condition = [all = make_and(step.on_pairs), tested = std::move(tested), &context = execution.context()](
                       const BatchPtr& pairs, uint64_t* bits) {
    evaluate_mask(*all, SlotScope(tested, pairs->columns()), {0, pairs->num_rows()}, bits, context);
  };
  return join;
}

Slot number_rows(Relation& rows, SlotTable& slots) {
  const Slot slot = slots.add({arrow::int64()});
  rows.extend(
      {{{slot}, [](const Scope&, const RowSelection& all) { return std::vector{row_numbers(all.count)}; }, true}});
  return slot;
}

/// Numbers the rows of both sides and finds the pairs that pass by an inner join and a filter, where subqueries can
/// run. The condition of the join that it returns is whether two numbers are such a pair.
Join test_pairs_ahead(Relation& left, Relation& right, const JoinStep& step, ProbeSide probe, const Slots& later,
                      Execution& execution) {
  RunState& run = execution.run_state();
  const Slots read = slot_union(later, step.slots_read());
  execution.compute_slots(left, step.left_keys, read);
  execution.compute_slots(right, step.right_keys, read);
  const Slots numbers{number_rows(left, run.slots), number_rows(right, run.slots)};

  Relation pairs = left;
  JoinStep inner = step;
  inner.kind = JoinKind::inner;
  join_relations(pairs, right, inner, {}, numbers, execution);
  execution.project(pairs, probe.is_right ? Slots{numbers[1], numbers[0]} : numbers);

  const JoinStep by_numbers{step.kind, step.left_keys, step.right_keys, {}, {numbers[0]}, {numbers[1]}};
  Join outer = prepare_join(left, right, by_numbers, probe, later, execution);
  static constexpr int kBoth[] = {0, 1};
  outer.condition = [passing = std::make_shared<KeyIndex>(pairs.batch(), kBoth, run.context)](const BatchPtr& tested,
                                                                                              uint64_t* bits) {
    const PoolVector<uint32_t> matches = passing->first_matches(*tested, kBoth);
    write_bits(bits, matches.size(), [&](size_t i) { return matches[i] != kNoRow; });
  };
  return outer;
}

}  // namespace

bool join_relations(Relation& left, Relation right, const JoinStep& step, ProbeSide side, const Slots& later,
                    Execution& execution) {
  RunState& run = execution.run_state();
  const bool filters_output = step.kind == JoinKind::inner;
  const Slots read = filters_output ? slot_union(later, slots_read(step.apart)) : later;
  Join join = filters_output || step.apart.empty() ? prepare_join(left, right, step, side, read, execution)
                                                   : test_pairs_ahead(left, right, step, side, read, execution);
  const Relation &probe = side.is_right ? right : left, &build = side.is_right ? left : right;
  Slots output = slot_list(execution.required_columns(probe, read), execution.required_columns(build, read));
  auto [rows, has_unique_build_keys] = join_rows(std::move(join), run.joins, run.context);
  left = Relation(run, std::move(output), std::move(rows), {&probe});
  left.set_charged_when_held(step.kind != JoinKind::full);
  if (filters_output) execution.filter(left, step.apart, later);
  return has_unique_build_keys;
}

int64_t count_joined_rows(Relation left, Relation right, const JoinStep& step, ProbeSide side, Execution& execution) {
  return count_join_rows(prepare_join(left, right, step, side, {}, execution), execution.context());
}

}  // namespace quorvane
