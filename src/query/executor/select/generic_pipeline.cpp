// The generic pipeline, which can run any SELECT: FROM and WHERE, GROUP BY, HAVING, windows, DISTINCT, ORDER BY,
// DISTINCT ON, OFFSET, LIMIT. Select items are computed as late as the steps allow.
#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>

#include "base/numbers.h"
#include "query/executor/select/execution.h"
#include "query/executor/select/scan_aggregation.h"
#include "query/operators/aggregate/addressed_groups.h"
#include "query/operators/aggregate/grouping.h"
#include "query/operators/aggregate/sorted_groups.h"
#include "query/operators/collect.h"
#include "query/operators/partition_top.h"
#include "storage/aggregate/key_coder.h"
#include "storage/aggregate/totals.h"

namespace quorvane {
namespace {

/// Finds a minimum or maximum of a whole table as its top row, for which zone maps leave few segments to read.
/// Returns null where that doesn't apply, or a NaN has won.
ArrayPtr extreme_by_zones(const Relation& table, Aggregate call, RunState& run) {
  const bool is_maximum = call.kind == AggregateKind::maximum;
  const Slot column = std::exchange(call.column, 0);
  if (!(is_maximum || call.kind == AggregateKind::minimum) || !table.is_large_table() || !table.has(column) ||
      !arrow::is_primitive(run.slots[column].type->id()))
    return nullptr;
  Relation top = table;
  top.keep({column});
  top.sort({{.column = column, .descending = is_maximum}}, 0, 1);
  ArrayPtr value =
      collect(aggregate_rows(top.take_stream(), {}, {&call, 1}, run.charge, run.context), run.context)->column(0);
  return value->IsValid(0) ? value : nullptr;
}

/// What a table tells about the only key of a GROUP BY, by which it can do without hashing.
struct KeyFacts {
  bool ascends = false;
  std::optional<IntegerRange> narrow_range = std::nullopt;
};

/// Checks the stored column, so that no row is evaluated for a way of grouping that then fails.
KeyFacts facts_of_key(Relation& rows, const Slots& keys, std::span<const BoundAggregate> aggregates,
                      CallContext& context) {
  auto has_states = [](const BoundAggregate& aggregate) { return definition_of(aggregate.call.kind).make_states; };
  const TableScan* scan = rows.table_scan();
  if (!scan || scan->candidates || keys.size() != 1 || !rows.has(keys[0]) ||
      !std::ranges::all_of(aggregates, has_states))
    return {};
  const Snapshot& table = *scan->snapshot;
  const int column = scan->columns[rows.position(keys[0])];
  if (integers_ascend(table, column, context)) return {.ascends = true};
  // Few groups are better off with pre-aggregation, and the states of a wide span would be mostly unused.
  const std::optional<KeyBounds> range = integer_key_range(table, column, context);
  if (!range || range->span < kMorselRows || range->span > std::min(kMostAddresses, 4 * table.live_rows)) return {};
  return {.narrow_range = IntegerRange{range->lowest, range->lowest + static_cast<int64_t>(range->span - 1)}};
}

}  // namespace

SlotsRead::SlotsRead(const BoundSelect& select, const Slots& wanted)
    : after_sort(slot_union(wanted, select.distinct_on)),
      after_distinct(slot_union(after_sort, columns_of(select.order))),
      after_windows(slot_union(slot_union(after_distinct, select.distinct), slots_read(select.after_windows))),
      after_grouping(select.grouping ? slot_union(after_windows, slots_read(select.grouping->having)) : after_windows),
      after_sources(select.grouping ? slot_union(after_grouping, select.grouping->keys) : after_grouping) {}

Relation Execution::generic_pipeline(const BoundSelect& select, const Slots& wanted) {
  return finish_sources(select, open_sources(select, wanted), wanted);
}

void Execution::begin(const BoundSelect& select) {
  for (const UncorrelatedSubquery& subquery : select.subqueries)
    if (!subquery.result->values)
      subquery.result->values = run_subquery(*subquery.select, subquery.use, run_.slots, context_);

  if (select.grouping || !select.distinct.empty()) run_.batches = ScanBatches::whole_segments;
}

Relation Execution::open_sources(const BoundSelect& select, const Slots& wanted) {
  begin(select);
  return join_sources(select, SlotsRead(select, wanted).after_sources);
}

Relation Execution::finish_sources(const BoundSelect& select, Relation rows, const Slots& wanted) {
  if (const auto& grouping = select.grouping)
    group(rows, grouping->keys, grouping->aggregates, SlotsRead(select, wanted).after_grouping);
  return finish_groups(select, std::move(rows), wanted);
}

Relation Execution::finish_groups(const BoundSelect& select, Relation rows, const Slots& wanted) {
  const SlotsRead read(select, wanted);
  if (select.grouping) filter(rows, select.grouping->having, read.after_windows);
  note_row_number_limits(select, select.after_windows);
  add_windows(rows, select.windows, read.after_windows);
  filter(rows, select.after_windows, read.after_windows);

  // An expression over all rows, such as GROUP_CONCAT, must be computed before LIMIT and before the outer query.
  const bool needs_all_rows = std::ranges::any_of(wanted, [&](Slot slot) {
    const BoundPtr& expression = run_.slots[slot].expression;
    return expression && expression->needs_all_rows();
  });
  const uint64_t offset = needs_all_rows ? 0 : select.offset, limit = needs_all_rows ? kNoLimit : select.limit;
  const uint64_t end = saturating_add(offset, limit);
  keep_distinct(rows, select.distinct, read.after_distinct, select.order.empty() ? end : kNoLimit);
  if (select.distinct_on.empty()) {
    sort(rows, select.order, offset, limit, wanted);
  } else {
    sort(rows, select.order, 0, kNoLimit, read.after_sort);
    keep_distinct(rows, select.distinct_on, wanted, end);
    sort(rows, {}, offset, limit, wanted);
  }
  if (needs_all_rows) {
    compute_slots(rows, wanted, {});
    rows.slice(select.offset, select.limit);
  }
  return rows;
}

std::vector<BoundAggregate> Execution::required_aggregates(const std::vector<BoundAggregate>& aggregates,
                                                           const Slots& later) const {
  Slots results;
  for (const BoundAggregate& aggregate : aggregates) results.push_back(aggregate.result);
  results = required_slots(results, later);
  std::vector<BoundAggregate> required;
  for (const BoundAggregate& aggregate : aggregates)
    if (std::ranges::binary_search(results, aggregate.result)) required.push_back(aggregate);
  return required;
}

void Execution::group(Relation& rows, const Slots& keys, const std::vector<BoundAggregate>& all, const Slots& later) {
  std::vector<BoundAggregate> aggregates = required_aggregates(all, later);
  if (!context_.use_fast_paths) return group_stream(rows, keys, aggregates);

  std::vector<Computation> extremes;
  std::erase_if(aggregates, [&](const BoundAggregate& aggregate) {
    ArrayPtr value = keys.empty() ? extreme_by_zones(rows, aggregate.call, run_) : nullptr;
    if (value)
      extremes.push_back(
          {{aggregate.result}, [value](const Scope&, const RowSelection&) { return std::vector{value}; }});
    return value != nullptr;
  });
  if (std::optional<Relation> groups = group_scan(rows, keys, aggregates, run_))
    rows = std::move(*groups);
  else
    group_stream(rows, keys, aggregates);
  rows.extend(std::move(extremes));
}

void Execution::group_stream(Relation& rows, const Slots& keys, std::span<const BoundAggregate> aggregates) {
  const KeyFacts key = context_.use_fast_paths ? facts_of_key(rows, keys, aggregates, run_.context) : KeyFacts{};
  Slots inputs = keys;
  for (const BoundAggregate& aggregate : aggregates)
    inputs = slot_union(std::move(inputs), run_.slots[aggregate.result].inputs);
  compute_slots(rows, inputs, {});

  Slots columns = keys;
  std::vector<Aggregate> calls;
  for (const BoundAggregate& aggregate : aggregates) {
    columns.push_back(aggregate.result);
    Aggregate& call = calls.emplace_back(aggregate.call);
    if (call.kind != AggregateKind::count_rows) call.column = rows.position(call.column);
  }
  const Stream input = rows.take_stream();
  const std::vector<int> at = rows.positions(keys);
  Stream groups = key.ascends ? aggregate_sorted_rows(input, at[0], calls, run_.charge, run_.context)
                  : key.narrow_range
                      ? aggregate_by_address(input, at[0], *key.narrow_range, calls, run_.charge, run_.context)
                      : aggregate_rows(input, at, calls, run_.charge, run_.context);
  rows = Relation(run_, std::move(columns), std::move(groups));
}

/// Notes the ROW_NUMBER calls of a SELECT that conditions on their results bound from above.
void Execution::note_row_number_limits(const BoundSelect& select, const Conditions& conditions) {
  if (select.windows.empty() || !context_.use_fast_paths) return;
  for (const BoundPtr& condition : conditions) {
    const std::optional<Filter> filter = condition->as_filter();
    if (!filter || filter->needs != Filter::Needs::all) continue;
    for (const ColumnPredicate& test : filter->tests) {
      const auto* range = std::get_if<Range<int64_t>>(&test.accepted);
      const auto window = std::ranges::find(select.windows, test.column, &BoundWindow::result);
      if (!range || !range->high || test.negated || window == select.windows.end()) continue;
      if (window->call.function != WindowFunction{Ranking::row_number} || range->high->value < 1) continue;
      row_number_limits_[test.column] = range->high->value - range->high->open;
      run_.batches = ScanBatches::whole_segments;
    }
  }
}

void Execution::add_windows(Relation& rows, const std::vector<BoundWindow>& windows, const Slots& later) {
  if (windows.empty()) return;
  Slots results;
  for (const BoundWindow& window : windows) results.push_back(window.result);
  results = required_slots(results, later);
  if (results.empty()) return;

  Slots inputs;
  for (Slot result : results) inputs = slot_union(std::move(inputs), run_.slots[result].inputs);
  compute_slots(rows, inputs, later);

  Slots columns = rows.slots();
  std::vector<WindowCall> calls;
  for (const BoundWindow& window : windows) {
    if (!std::ranges::binary_search(results, window.result)) continue;
    columns.push_back(window.result);
    for_each_input(calls.emplace_back(window.call), [&](int& column) { column = rows.position(column); });
  }
  if (const auto limit = row_number_limits_.find(results.front());
      limit != row_number_limits_.end() && calls.size() == 1)
    rows = Relation(run_, rows.slots(), keep_partition_tops(rows.take_stream(), calls[0], limit->second, context_),
                    {&rows});
  BatchPtr batch = rows.batch();
  std::vector<ArrayPtr> arrays = batch->columns();
  std::ranges::move(compute_windows(batch, calls, run_.context), std::back_inserter(arrays));
  rows = Relation(run_, std::move(columns), std::move(arrays), batch->num_rows());
}

/// Lets the scan remove the duplicates if nothing but the keys is read later, and tells whether it has.
bool Execution::try_distinct_scan(Relation& rows, const Slots& keys, const Slots& later, uint64_t enough) {
  if (!context_.use_fast_paths || !rows.table_scan()) return false;
  auto is_key = [&](Slot slot) { return std::ranges::count(keys, slot) > 0; };
  auto is_other_column = [&](Slot slot) { return !is_key(slot) && rows.has(slot); };
  if (std::ranges::any_of(run_.slots.reach(later, is_key), is_other_column)) return false;
  std::optional<Relation> distinct = distinct_scan(rows, slot_union(keys, {}), enough, run_);
  if (distinct) rows = std::move(*distinct);
  return distinct.has_value();
}

void Execution::keep_distinct(Relation& rows, const Slots& keys, const Slots& later, uint64_t enough) {
  if (keys.empty() || try_distinct_scan(rows, keys, later, enough)) return;
  compute_slots(rows, keys, later);
  Stream distinct = distinct_rows(rows.take_stream(), rows.positions(slot_union(keys, {})), run_.context, enough);
  rows = Relation(run_, rows.slots(), std::move(distinct));
}

void Execution::sort(Relation& rows, const std::vector<SortKey>& keys, uint64_t offset, uint64_t limit,
                     const Slots& later) {
  if (keys.empty() && offset == 0 && limit == kNoLimit) return;
  if (rows.table_scan()) {
    rows.keep(required_columns(rows, slot_union(columns_of(keys), later)));
    rows.keep_top_by_length(keys, saturating_add(offset, limit));
  }
  compute_slots(rows, columns_of(keys), later);
  rows.sort(keys, offset, limit);
}

}  // namespace quorvane
