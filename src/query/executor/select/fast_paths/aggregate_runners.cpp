#include "query/executor/select/fast_paths/aggregate_runners.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <cstdlib>

#include "base/numbers.h"
#include "base/parallel.h"
#include "base/worker_limit.h"
#include "data/text_column.h"
#include "query/binder/aggregate_shape.h"
#include "query/binder/predicate_shapes.h"
#include "query/executor/select/scan_aggregation.h"
#include "query/expressions/evaluate.h"
#include "query/expressions/logic.h"
#include "query/operators/aggregate/grouping.h"
#include "query/operators/collect.h"
#include "query/planner/decorrelation.h"
#include "query/planner/plan_feedback.h"
#include "storage/aggregate/key_coder.h"
#include "storage/aggregate/scan_lanes.h"
#include "storage/aggregate/value_numbering.h"

namespace quorvane {
namespace {

/// More lanes pay for a scan that takes this long on one thread, which is about what so many rows take.
constexpr double kMicrosecondsWorthLanes = 2000;
constexpr uint64_t kRowsWorthLanes = 500'000;
constexpr size_t kMostLanes = 8;

Relation open_sources(const SelectCall& call) { return call.execution.open_sources(call.query, call.wanted); }

std::vector<BoundAggregate> required_aggregates(const SelectCall& call) {
  return call.execution.required_aggregates(call.query.grouping->aggregates,
                                            SlotsRead(call.query, call.wanted).after_grouping);
}

std::optional<Relation> group_encoded(const SelectCall& call, Relation& rows) {
  return group_scan(rows, call.query.grouping->keys, required_aggregates(call), call.execution.run_state());
}

Relation group_by_hashing(const SelectCall& call, Relation rows) {
  call.execution.group_stream(rows, call.query.grouping->keys, required_aggregates(call));
  return rows;
}

Relation group_either_way(const SelectCall& call, Relation rows) {
  std::optional<Relation> groups = group_encoded(call, rows);
  return groups ? std::move(*groups) : group_by_hashing(call, std::move(rows));
}

std::optional<Relation> finish(const SelectCall& call, std::optional<Relation> groups) {
  if (!groups) return std::nullopt;
  return call.execution.finish_groups(call.query, std::move(*groups), call.wanted);
}

/// Returns the table's column if the slot is one, and holds text.
std::optional<int> text_column_of(const SelectCall& call, Slot slot) {
  const Slots& columns = call.query.sources.front().columns;
  const int column = slot - columns.front() + kIdColumn;
  return std::ranges::count(columns, slot) && call.query.shape->is_text(column) ? std::optional(column) : std::nullopt;
}

/// Runs the query with a list of texts in the place of its WHERE.
std::optional<Relation> run_where_one_of(const SelectCall& call, int column, OneOf<std::string> texts) {
  const BoundSource& source = call.query.sources.front();
  Relation rows(call.execution.run_state(), source.columns, std::get<StoredTable>(source.rows).snapshot);
  rows.table_scan()->filter.tests.push_back({column, std::move(texts)});
  return finish(call, group_encoded(call, rows));
}

bool is_batch_scan_on() {
  const char* setting = std::getenv("VREL_BATCH_SCAN");
  return !setting || std::string_view(setting) != "0";
}

bool are_lanes_worthwhile(const BoundSelect& query, uint64_t rows_to_scan) {
  const TablePtr table = std::get<StoredTable>(query.sources.front().rows).table.table();
  const std::optional<PlanFeedback> measured = load_plan_feedback(*table, *query.statement);
  if (!measured || measured->scan.samples == 0) return rows_to_scan > kRowsWorthLanes;
  return measured->scan.actual >= kMicrosecondsWorthLanes &&
         (measured->parallel.samples == 0 || measured->parallel.actual < measured->scan.actual);
}

size_t choose_scan_lanes(const BoundSelect& query, uint64_t rows_to_scan) {
  if (const char* setting = std::getenv("VREL_PARALLEL_SCAN")) return parse_number<uint64_t>(setting).value_or(1);
  return are_lanes_worthwhile(query, rows_to_scan) ? std::min(worker_count(), kMostLanes) : 1;
}

std::string batched_scan_detail(size_t batches, size_t lanes) {
  return lanes < 2 || batches < 2 ? concat("(batches=", batches, ")")
                                  : concat("(batches=", batches, ", parallel=", lanes, ")");
}

}  // namespace

std::optional<Relation> run_distinct_bitsets(const SelectCall& call) {
  const BoundSelect& query = call.query;
  if (query.grouping || !query.windows.empty()) return std::nullopt;
  Relation table = open_sources(call);
  const uint64_t enough = query.order.empty() ? saturating_add(query.offset, query.limit) : kNoLimit;
  std::optional<Relation> rows =
      distinct_scan(table, slot_union(query.distinct, {}), enough, call.execution.run_state());
  if (!rows) return std::nullopt;
  call.execution.project(*rows, SlotsRead(query, call.wanted).after_distinct);
  rows->sort(query.order, query.offset, query.limit);
  return rows;
}

std::optional<Relation> run_on_encoded_columns(const SelectCall& call) {
  Relation rows = open_sources(call);
  return finish(call, group_encoded(call, rows));
}

std::optional<Relation> run_on_encoded_columns_or_hash(const SelectCall& call) {
  return finish(call, group_either_way(call, open_sources(call)));
}

std::optional<Relation> run_text_filter(const SelectCall& call) {
  RunState& run = call.execution.run_state();
  std::vector<BoundAggregate> aggregates = required_aggregates(call);
  aggregates.push_back({{AggregateKind::count_rows}, run.slots.add({arrow::int64()})});
  Relation rows = open_sources(call);
  std::optional<Relation> totals = group_scan(rows, {}, aggregates, run);
  if (totals && *totals->batch()->column_data().back()->GetValues<int64_t>(1) == 0) {
    const bool is_equality =
        string_equality_predicate(*call.query.statement->where_clause, call.query.shape->schema).has_value();
    call.stage = is_equality ? "filtered_aggregation" : kGenericStage;
  }
  return finish(call, std::move(totals));
}

std::optional<Relation> run_top_groups(const SelectCall& call) {
  Relation rows = open_sources(call);
  std::optional<Relation> groups = group_encoded(call, rows);
  if (groups && groups->batch()->num_rows() == 0) {
    const size_t batches = rows.table_scan()->start(call.execution.context()).morsels().size();
    call.stage = is_batch_scan_on() ? "batched_scan_pipeline" + batched_scan_detail(batches, 1) : "scan_group_pipeline";
  }
  return finish(call, std::move(groups));
}

std::optional<Relation> run_text_function_count(const SelectCall& call) {
  const BoundPtr condition = make_and(call.query.where);
  const Slots inputs = columns_read(*condition);
  const std::optional<int> column = inputs.size() == 1 ? text_column_of(call, inputs[0]) : std::nullopt;
  if (!column || condition->is_volatile() || condition->needs_all_rows()) return std::nullopt;

  CallContext& context = call.execution.context();
  const ArrayPtr values = KeyCoder::make(*only_table(call.query), {*column}, kMostCodedValues, context)->decode_all();
  std::vector<uint64_t> accepted(words_for_bits(values->length()));
  try {
    evaluate_mask(*condition, BatchScope({values}, inputs[0]), {0, values->length()}, accepted.data(), context);
  } catch (const Error&) {
    return std::nullopt;  // It may have come from a dictionary entry that no row has. If not, it comes again.
  }
  const TextColumn texts(*values);
  OneOf<std::string> list;
  for_each_set_bit(accepted.data(), texts.size(), [&](size_t i) { list.values.emplace_back(texts[i]); });
  return run_where_one_of(call, *column, std::move(list));
}

std::optional<Relation> run_exists_count(const SelectCall& call) {
  RunState& run = call.execution.run_state();
  const std::optional<Slot> exists = call.query.where.size() == 1 ? call.query.where[0]->column() : std::nullopt;
  const CorrelatedSubquery* subquery = exists ? run.slots[*exists].subquery.get() : nullptr;
  if (!subquery || subquery->negated || subquery->use != SubqueryUse::exists) return std::nullopt;
  const std::optional<Correlation> cut = cut_correlation(*subquery, run.slots);
  if (!cut || cut->correlated.size() != 1 || subquery->select->grouping ||
      call.execution.context().speculation == Speculation::forbidden)
    return std::nullopt;
  const std::optional<int> column = text_column_of(call, run.slots.computing(cut->outer_keys[0]));
  if (!column || !is_text(*cut->inner_keys[0]->type())) return std::nullopt;

  call.execution.context().speculation = Speculation::used;
  const Slots inner_key = {run.slots.computing(cut->inner_keys[0])};
  const BoundSelect uncorrelated = for_all_keys(*subquery, *cut, inner_key);
  Relation inner = call.execution.open(uncorrelated, inner_key);
  call.execution.project(inner, inner_key);
  const ArrayPtr keys = collect(distinct_rows(inner.take_stream(), std::array{0}, run.context), run.context)->column(0);
  const TextColumn texts(*keys);
  OneOf<std::string> list;
  for (int64_t i = 0; i < texts.size(); ++i)
    if (!texts.is_null(i)) list.values.emplace_back(texts[i]);
  return run_where_one_of(call, *column, std::move(list));
}

std::optional<Relation> try_batched_group_by(const SelectCall& call) {
  if (!is_batch_scan_on()) return std::nullopt;
  Relation rows = open_sources(call);
  if (!rows.table_scan()) return std::nullopt;
  auto group_in_lanes = [&] {
    const Scan scan = rows.table_scan()->start(call.execution.context());
    const ScanLanes lanes = acquire_scan_lanes(choose_scan_lanes(call.query, count_rows(scan.morsels())));
    WorkerLimit limit(lanes.workers());
    Relation groups = group_either_way(call, std::move(rows));
    call.stage += batched_scan_detail(scan.morsels().size(), limit.most_granted());
    return groups;
  };
  return finish(call, group_in_lanes());
}

std::optional<Relation> run_scan_then_group(const SelectCall& call) {
  if (is_batch_scan_on()) return call.execution.generic_pipeline(call.query, call.wanted);
  return finish(call, group_by_hashing(call, open_sources(call)));
}

}  // namespace quorvane
