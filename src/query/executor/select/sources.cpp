// FROM and WHERE: opens each source and joins it to those before, in written order.
#include <arrow/record_batch.h>

#include <algorithm>
#include <numeric>

#include "data/array_writer.h"
#include "query/executor/select/execution.h"
#include "query/expressions/evaluate.h"
#include "query/expressions/logic.h"
#include "query/operators/explode.h"
#include "query/operators/key_index.h"
#include "query/planner/predicate_pushdown.h"

namespace quorvane {
namespace {

/// Returns the slots that joining the source reads, apart from those of its own conditions.
Slots slots_of_join(const BoundSource& source) {
  Slots slots = slot_union(slot_union(slots_read(source.join.on_pairs), source.join.left_keys), source.join.right_keys);
  if (auto* explode = std::get_if<Explode>(&source.rows)) slots.push_back(explode->text);
  if (auto* stack = std::get_if<Stack>(&source.rows))
    for (const Slots& row : stack->rows) slots.insert(slots.end(), row.begin(), row.end());
  return slots;
}

/// Returns for each source the slots that are read once it has been joined.
std::vector<Slots> slots_read_after(const std::vector<BoundSource>& sources, Slots later) {
  std::vector<Slots> read_after(sources.size());
  for (size_t i = sources.size(); i-- > 0;) {
    read_after[i] = slot_union(std::move(later), slots_read(sources[i].after));
    later = i > 0 ? slot_union(read_after[i], slots_of_join(sources[i])) : Slots{};
  }
  return read_after;
}

Slots joined(Slots first, const Slots& second) {
  first.insert(first.end(), second.begin(), second.end());
  return first;
}

/// Tells whether the SELECT has windows, and nothing after them that depends on which rows there are.
bool ends_with_windows(const BoundSelect& select, const SlotTable& slots) {
  auto needs_all_rows = [&](Slot slot) { return slots[slot].expression && slots[slot].expression->needs_all_rows(); };
  return !select.windows.empty() && select.distinct.empty() && select.distinct_on.empty() && select.offset == 0 &&
         select.limit == kNoLimit && std::ranges::none_of(select.output_slots(), needs_all_rows);
}

void number_rows(Relation& rows, Slot slot) {
  auto numbers = [](const Scope&, const RowSelection& all) {
    FixedWriter<int64_t> out(arrow::int64(), all.count);
    std::iota(out.data(), out.data() + all.count, int64_t{0});
    return std::vector<ArrayPtr>{out.finish()};
  };
  rows.extend({{{slot}, numbers, true}});
}

}  // namespace

Relation Execution::join_sources(const BoundSelect& select, const Slots& later) {
  const std::vector<BoundSource> sources = place_conditions(select, run_.slots);
  const std::vector<Slots> read_after = slots_read_after(sources, later);
  Relation rows = open_source(sources.front(), read_after.front());
  filter(rows, sources.front().after, read_after.front());
  // An outer join may pad what a derived table computes, so that can't wait until it is read.
  if (sources.size() > 1) compute_slots(rows, required_slots(sources.front().columns, read_after.front()), {});
  for (size_t i = 1; i < sources.size(); ++i) {
    if (sources[i].is_lateral())
      add_lateral_view(rows, sources[i], read_after[i]);
    else
      join(rows, open_source(sources[i], read_after[i - 1]), sources[i], read_after[i]);
    filter(rows, sources[i].after, read_after[i]);
  }
  return rows;
}

Relation Execution::open_source(const BoundSource& source, const Slots& later) {
  if (auto* derived = std::get_if<DerivedTable>(&source.rows);
      derived && ends_with_windows(*derived->select, run_.slots))
    note_row_number_limits(*derived->select, source.before);
  auto wanted = [&] { return required_slots(source.columns, slot_union(later, slots_read(source.before))); };
  Relation rows = [&] {
    if (auto* table = std::get_if<StoredTable>(&source.rows)) return Relation(run_, source.columns, table->snapshot);
    if (auto* file = std::get_if<FileSource>(&source.rows)) {
      context_.record_execution_stage(file->stage);
      return Relation(run_, source.columns, *file);
    }
    if (auto* derived = std::get_if<DerivedTable>(&source.rows)) return open(*derived->select, wanted());
    if (auto* search = std::get_if<NearestRows>(&source.rows)) return open_nearest_rows(*search, wanted());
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
  return Relation(run_, those_read(columns), shared.rows->columns(), shared.rows->num_rows());
}

void Execution::join(Relation& left, Relation right, const BoundSource& source, const Slots& later) {
  const BoundJoin& on = source.join;
  Slots left_tested, right_tested;
  JoinCondition condition;
  if (!on.row_numbers.empty()) {
    condition = test_pairs_ahead(left, right, source, later);
    left_tested = {on.row_numbers.front()};
    right_tested = {on.row_numbers.back()};
  } else if (!on.on_pairs.empty()) {
    for (Slot slot : slots_read(on.on_pairs))
      (required_slots(source.columns, {slot}).empty() ? left_tested : right_tested).push_back(slot);
    condition = [all = make_and(on.on_pairs), tested = joined(left_tested, right_tested), &context = run_.context](
                    const BatchPtr& pairs, uint64_t* bits) {
      evaluate_mask(*all, SlotScope(tested, pairs->columns()), {0, pairs->num_rows()}, bits, context);
    };
  }
  const Slots right_output = required_slots(source.columns, later);
  compute_slots(right, joined(joined(on.right_keys, right_tested), right_output), {});
  compute_slots(left, joined(on.left_keys, left_tested), later);
  const Slots left_output = required_columns(left, later);

  Join join{
      on.kind,
      {left.take_stream(), left.positions(on.left_keys), left.positions(left_tested), left.positions(left_output)},
      {right.take_stream_to_hold(), right.positions(on.right_keys), right.positions(right_tested),
       right.positions(right_output)}};
  join.keeps_left_order = on.keeps_left_order;
  join.condition = std::move(condition);
  left = Relation(run_, joined(left_output, right_output), join_rows(std::move(join), run_.context), {&left, &right});
  left.mark_as_pairs();
}

/// Numbers the rows of both sides and finds the pairs that pass by an inner join and a filter, where subqueries can
/// run. Returns the test whether two numbers are such a pair.
JoinCondition Execution::test_pairs_ahead(Relation& left, Relation& right, const BoundSource& source,
                                          const Slots& later) {
  const BoundJoin& on = source.join;
  const Slots tested = slots_read(on.on_pairs), read = slot_union(tested, later);
  compute_slots(left, on.left_keys, read);
  compute_slots(right, joined(on.right_keys, required_slots(source.columns, read)), {});
  number_rows(left, on.row_numbers.front());
  number_rows(right, on.row_numbers.back());

  Relation pairs = left;
  const BoundSource by_keys{.columns = joined(source.columns, {on.row_numbers.back()}),
                            .join = {JoinKind::inner, on.left_keys, on.right_keys}};
  join(pairs, right, by_keys, slot_union(tested, on.row_numbers));
  filter(pairs, on.on_pairs, on.row_numbers);
  project(pairs, on.row_numbers);

  static constexpr int kBoth[] = {0, 1};
  return [passing = std::make_shared<KeyIndex>(pairs.batch(), kBoth, run_.context)](const BatchPtr& numbers,
                                                                                    uint64_t* bits) {
    const PoolVector<uint32_t> matches = passing->first_matches(*numbers, kBoth);
    write_bits(bits, matches.size(), [&](size_t i) { return matches[i] != kNoRow; });
  };
}

void Execution::add_lateral_view(Relation& rows, const BoundSource& view, const Slots& later) {
  compute_slots(rows, slots_of_join(view), later);
  const Slots repeated = required_columns(rows, later);
  const Slots columns = joined(repeated, view.columns);

  if (auto* list = std::get_if<Explode>(&view.rows)) {
    Explosion explosion{rows.position(list->text), rows.positions(repeated), view.columns.size() == 2, list->outer};
    rows = Relation(run_, columns, explode(rows.take_stream(), std::move(explosion)), {&rows});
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
