// FROM and WHERE: opens each source and joins it to those before, in written order.
#include <arrow/record_batch.h>
#include <arrow/util/byte_size.h>

#include <algorithm>

#include "data/concatenate.h"
#include "query/executor/expressions/evaluate.h"
#include "query/executor/expressions/logic.h"
#include "query/executor/operators/collect.h"
#include "query/executor/operators/explode.h"
#include "query/executor/operators/seen_rows.h"
#include "query/executor/select/execution.h"

namespace quorvane {
namespace {

constexpr int kMostRounds = 1000;

/// Returns the slots that joining the source reads, apart from those of its own conditions.
Slots slots_of_join(const BoundSource& source) {
  Slots slots = united(united(slots_read(source.join.on_pairs), source.join.left_keys), source.join.right_keys);
  if (auto* explode = std::get_if<Explode>(&source.rows)) slots.push_back(explode->text);
  if (auto* stack = std::get_if<Stack>(&source.rows))
    for (const Slots& row : stack->rows) slots.insert(slots.end(), row.begin(), row.end());
  return slots;
}

Slots joined(Slots first, const Slots& second) {
  first.insert(first.end(), second.begin(), second.end());
  return first;
}

}  // namespace

Relation Execution::join_sources(const BoundSelect& select, const Slots& later) {
  const std::vector<BoundSource>& sources = select.sources;
  std::vector<Slots> after_source(sources.size());
  after_source.back() = later;
  for (size_t i = sources.size() - 1; i > 0; --i)
    after_source[i - 1] = united(united(after_source[i], slots_read(sources[i].after)), slots_of_join(sources[i]));

  auto after_join = [&](size_t i) { return united(after_source[i], slots_read(sources[i].after)); };
  Relation rows = open_source(sources.front(), after_join(0));
  filter(rows, sources.front().after, after_source.front());
  // An outer join may pad what a derived table computes, so that can't wait until it is read.
  if (sources.size() > 1) provide(rows, reached(sources.front().columns, after_source.front()), {});
  for (size_t i = 1; i < sources.size(); ++i) {
    if (sources[i].is_lateral())
      add_lateral_view(rows, sources[i], after_join(i));
    else
      join(rows, sources[i], after_join(i));
    filter(rows, sources[i].after, after_source[i]);
  }
  return rows;
}

Relation Execution::open_source(const BoundSource& source, const Slots& later) {
  auto wanted = [&] { return reached(source.columns, united(later, slots_read(source.before))); };
  Relation rows = [&] {
    if (auto* table = std::get_if<StoredTable>(&source.rows)) return Relation(place_, source.columns, table->snapshot);
    if (auto* derived = std::get_if<DerivedTable>(&source.rows)) return open(*derived->select, wanted());
    if (auto* sets = std::get_if<SetOperations>(&source.rows)) return combine(*sets, source.columns, wanted());
    if (auto* recursion = std::get_if<Recursion>(&source.rows)) return recurse(*recursion, source.columns);
    return open_shared(*std::get<std::shared_ptr<SharedRows>>(source.rows), source.columns);
  }();
  filter(rows, source.before, later);
  return rows;
}

Relation Execution::open_shared(SharedRows& shared, const Slots& columns) {
  auto those_read = [&](const auto& all) {
    std::decay_t<decltype(all)> read;
    for (size_t i = 0; i < all.size(); ++i)
      if (shared.is_read[i]) read.push_back(all[i]);
    return read;
  };
  if (shared.query) {
    shared.rows = run_bound_query(*shared.query, those_read(shared.query->select->output_slots()), context_);
    shared.query.reset();
  }
  return Relation(place_, those_read(columns), shared.rows->columns(), shared.rows->num_rows());
}

Relation Execution::combine(const SetOperations& sets, const Slots& columns, const Slots& wanted) {
  auto only_appends = [](const SetBranch& branch) { return branch.set_operator == SetOperator::unite && branch.all; };
  const bool compares_rows = !std::ranges::all_of(sets.branches, only_appends);
  if (compares_rows) place_.batches = ScanBatches::whole_segments;
  const Slots& kept = compares_rows ? columns : wanted;
  auto open_branch = [&](const SetBranch& branch) {
    Slots own;
    for (Slot slot : kept) own.push_back(branch.columns[slot - columns.front()]);
    Relation rows = open(*branch.select, own);
    project(rows, own);
    rows.rename(kept);
    return rows;
  };

  // A run of unions drops repeated rows once, at its last UNION without ALL.
  std::vector<Relation> appended;
  for (auto branch = sets.branches.begin(); branch != sets.branches.end(); ++branch) {
    Relation right = open_branch(*branch);
    auto next = branch + 1;
    bool next_drops_repeats = next != sets.branches.end() && next->set_operator == SetOperator::unite && !next->all;
    if (only_appends(*branch) || (branch->set_operator == SetOperator::unite && next_drops_repeats)) {
      appended.push_back(std::move(right));
      continue;
    }
    Relation left = unite_all(appended);
    appended.clear();
    appended.push_back(apply(branch->set_operator, branch->all, std::move(left), std::move(right)));
  }
  return unite_all(appended);
}

/// Unites by halves, so that a long run makes no deep chain.
Relation Execution::unite_all(std::span<Relation> parts) {
  if (parts.size() == 1) return std::move(parts.front());
  size_t half = parts.size() / 2;
  return apply(SetOperator::unite, true, unite_all(parts.first(half)), unite_all(parts.subspan(half)));
}

Relation Execution::apply(SetOperator set_operator, bool all, Relation left, Relation right) {
  Stream rows = set_operation(set_operator, all, left.take_stream(), right.take_stream(), place_.charge, place_.work);
  return all ? Relation(place_, left.slots(), std::move(rows), {&left, &right})
             : Relation(place_, left.slots(), std::move(rows));
}

Relation Execution::recurse(const Recursion& recursion, const Slots& columns) {
  BatchPtr latest = combine(recursion.anchor, columns, columns).batch();
  const ArrowSchemaPtr schema = latest->schema();
  std::optional<SeenRows> seen;
  if (!recursion.all) seen.emplace(*schema);

  std::vector<BatchPtr> rounds;
  uint64_t rows = 0;
  while (true) {
    if (seen) latest = seen->keep_new(latest, place_.work);
    if (latest->num_rows() == 0) break;
    if (std::ssize(rounds) == kMostRounds)
      throw Error{ErrorKind::invalid_input, "Recursive query '", recursion.name,
                  "' did not end within ",  kMostRounds,         " rounds"};
    place_.charge.add(take(arrow::util::ReferencedBufferSize(*latest)));
    rounds.push_back(latest);
    if ((rows += latest->num_rows()) >= recursion.enough) break;
    context_.check_cancelled();
    BoundQuery round = recursion.bind_round(latest);
    latest = run_bound_query(round, round.select->output_slots(), context_);
  }
  return Relation(place_, columns, concatenate(schema, rounds, place_.work)->columns(), rows);
}

void Execution::join(Relation& left, const BoundSource& source, const Slots& later) {
  const BoundJoin& on = source.join;
  const Slots compared = slots_of_join(source);
  Relation right = open_source(source, united(later, compared));

  Slots left_tested, right_tested;
  for (Slot slot : slots_read(on.on_pairs))
    (reached(source.columns, {slot}).empty() ? left_tested : right_tested).push_back(slot);
  const Slots right_output = reached(source.columns, later);
  provide(right, joined(joined(on.right_keys, right_tested), right_output), {});
  provide(left, joined(on.left_keys, left_tested), later);
  const Slots left_output = needed(left, later);

  Join join{
      on.kind,
      {left.take_stream(), left.positions(on.left_keys), left.positions(left_tested), left.positions(left_output)},
      {right.take_stream_to_hold(), right.positions(on.right_keys), right.positions(right_tested),
       right.positions(right_output)}};
  join.keeps_left_order = on.keeps_left_order;
  if (!on.on_pairs.empty())
    join.condition = [all = make_and(on.on_pairs), tested = joined(left_tested, right_tested), &work = place_.work](
                         const BatchPtr& pairs, uint64_t* bits) {
      evaluate_mask(*all, SlotScope(tested, pairs->columns()), {0, pairs->num_rows()}, bits, work);
    };
  left = Relation(place_, joined(left_output, right_output), join_rows(std::move(join), place_.work), {&left, &right});
  left.mark_as_pairs();
}

void Execution::add_lateral_view(Relation& rows, const BoundSource& view, const Slots& later) {
  provide(rows, slots_of_join(view), later);
  const Slots repeated = needed(rows, later);
  const Slots columns = joined(repeated, view.columns);

  if (auto* list = std::get_if<Explode>(&view.rows)) {
    Explosion explosion{rows.position(list->text), rows.positions(repeated), view.columns.size() == 2, list->outer};
    rows = Relation(place_, columns, explode(rows.take_stream(), std::move(explosion)), {&rows});
    return;
  }
  const std::vector<Slots>& stacked = std::get<Stack>(view.rows).rows;
  if (stacked.size() > 1) rows.batch();
  std::vector<Relation> blocks(stacked.size(), rows);
  for (size_t i = 0; i < stacked.size(); ++i) {
    blocks[i].keep(joined(repeated, stacked[i]));
    blocks[i].rename(columns);
  }
  rows = unite_all(blocks);
}

}  // namespace quorvane
