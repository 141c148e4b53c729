#include "query/executor/select/fast_paths/ordered_reads.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "query/ast/select.h"
#include "query/binder/predicate_shapes.h"
#include "query/expressions/functions/text.h"
#include "storage/scan/deep_offset.h"

namespace quorvane {
namespace {

/// Returns the table if the query does nothing but filter it, sort it and keep some rows, else null.
const Snapshot* limited_sort_of_table(const SelectCall& call) {
  const BoundSelect& query = call.query;
  const bool only_sorts = query.statement && query.statement->limit && !query.order.empty() && !query.grouping &&
                          query.windows.empty() && query.distinct.empty() && query.distinct_on.empty() &&
                          query.subqueries.empty();
  return only_sorts && saturating_add(query.offset, query.limit) > 0 ? only_table(query) : nullptr;
}

/// The top-k stages differ from the generic pipeline only in what they promise about the data, and checking that reads
/// whole columns. It is only done for a caller who wants to know the stage.
bool is_stage_wanted(const SelectCall& call) { return call.execution.context().stage.is_recorded; }

std::optional<int> stored_column(const SelectCall& call, Slot slot) {
  const Slots& columns = call.query.sources.front().columns;
  const auto found = std::ranges::find(columns, slot);
  return found == columns.end() ? std::nullopt : std::optional<int>(found - columns.begin() + kIdColumn);
}

bool is_number_column(const SelectCall& call, Slot slot) {
  const Kind kind = kind_of(*call.execution.run_state().slots[slot].type);
  return stored_column(call, slot) && (is_number(kind) || is_temporal(kind));
}

bool has_no_null(const Snapshot& table, int column) { return column == kIdColumn || table.count_nulls(column) == 0; }

bool is_number_without_nulls(const SelectCall& call, const SortKey& key) {
  return is_number_column(call, key.column) && has_no_null(*only_table(call.query), *stored_column(call, key.column));
}

bool has_finite_keys(const SelectCall& call, TableScan passing) {
  Filter not_finite{Filter::Needs::any};
  for (const SortKey& key : call.query.order)
    if (call.execution.run_state().slots[key.column].type->id() == arrow::Type::DOUBLE)
      not_finite.tests.push_back({.column = *stored_column(call, key.column),
                                  .accepted = Range<double>{{{-HUGE_VAL, true}}, {{HUGE_VAL, true}}},
                                  .negated = true});
  passing.filter.parts.push_back(std::move(not_finite));
  return find_rows(passing.start(call.execution.context()), 0, 1).empty();
}

/// Tells whether the last row that is kept and the first that isn't are equal in the first key.
bool has_tie_at_cut(const BoundSelect& query, Relation rows) {
  const SortKey& key = query.order.front();
  rows.keep({key.column});
  rows.sort({key}, saturating_add(query.offset, query.limit) - 1, 2);
  const ArrayPtr values = rows.batch()->column(0);
  return values->length() == 2 && values->RangeEquals(0, 1, 1, values);
}

}  // namespace

bool pages_by_two_columns(const SelectCall& call) {
  const BoundSelect& query = call.query;
  const Snapshot* table = limited_sort_of_table(call);
  if (!table || query.statement->where_clause || query.order.size() != 2) return false;
  auto is_plain = [&](const SortKey& key) { return !key.descending && stored_column(call, key.column); };
  auto is_key = [&](const OutputColumn& item) { return std::ranges::count(query.order, item.slot, &SortKey::column); };
  return std::ranges::all_of(query.order, is_plain) && std::ranges::all_of(query.output, is_key) &&
         saturating_add(query.offset, query.limit) < table->live_rows;
}

std::optional<Relation> try_deep_offset(const SelectCall& call) {
  const BoundSelect& query = call.query;
  Relation rows = call.execution.open_sources(query, call.wanted);
  rows.keep(slot_union(columns_of(query.order), {}));
  const auto rows_before = rows.keep_page_candidates(query.order, query.offset, query.limit, RankSearch::histogram);
  if (!rows_before) return std::nullopt;
  rows.sort(query.order, query.offset - *rows_before, query.limit);
  return rows;
}

bool sorts_ranges_by_numbers(const SelectCall& call) {
  const Snapshot* table = is_stage_wanted(call) ? limited_sort_of_table(call) : nullptr;
  if (!table || !call.query.statement->where_clause || !is_clean(*table)) return false;
  const std::vector<int> tested = range_conjunction_list(*call.query.statement->where_clause, *table->schema);
  return !tested.empty() && std::ranges::all_of(tested, [&](int column) { return has_no_null(*table, column); }) &&
         std::ranges::all_of(call.query.order, [&](const SortKey& key) { return is_number_without_nulls(call, key); });
}

std::optional<Relation> try_fast_numeric_filter_topk(const SelectCall& call) {
  Relation rows = call.execution.open_sources(call.query, call.wanted);
  if (!rows.table_scan() || !has_finite_keys(call, *rows.table_scan())) return std::nullopt;
  return call.execution.finish_sources(call.query, std::move(rows), call.wanted);
}

bool sorts_by_not_null_column(const SelectCall& call) {
  const Snapshot* table = is_stage_wanted(call) ? limited_sort_of_table(call) : nullptr;
  if (!table || !call.query.statement->where_clause || !is_clean(*table)) return false;
  const auto* test = call.query.statement->where_clause->as<sql::IsNull>();
  const Slot key = call.query.order.front().column;
  return test && test->negated && is_number_column(call, key) &&
         table_column(test->column, *table->schema) == stored_column(call, key);
}

std::optional<Relation> try_fast_not_null_topk(const SelectCall& call) {
  Relation rows = call.execution.open_sources(call.query, call.wanted);
  if (has_tie_at_cut(call.query, rows)) return std::nullopt;
  return call.execution.finish_sources(call.query, std::move(rows), call.wanted);
}

bool sorts_by_length(const SelectCall& call) {
  const BoundSelect& query = call.query;
  const Snapshot* table = is_stage_wanted(call) ? limited_sort_of_table(call) : nullptr;
  if (!table || table->has_memtable_rows || query.statement->where_clause || query.statement->offset) return false;
  const BoundPtr& first_key = call.execution.run_state().slots[query.order.front().column].expression;
  const std::optional<Slot> text = first_key ? measured_column(*first_key) : std::nullopt;
  const std::optional<int> column = text ? stored_column(call, *text) : std::nullopt;
  auto is_stored = [&](const OutputColumn& item) { return stored_column(call, item.slot).has_value(); };
  return column && query.order.size() <= 2 && std::ranges::all_of(query.output, is_stored) &&
         has_no_null(*table, *column) && (query.order.size() == 1 || is_number_without_nulls(call, query.order[1]));
}

}  // namespace quorvane
