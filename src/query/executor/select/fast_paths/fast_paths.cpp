#include "query/executor/select/fast_paths/fast_paths.h"

#include <arrow/type.h>

#include <algorithm>

#include "data/array_writer.h"
#include "query/executor/select/fast_paths/aggregate_gates.h"
#include "query/executor/select/fast_paths/aggregate_runners.h"
#include "query/executor/select/fast_paths/index_read.h"
#include "query/executor/select/fast_paths/join_paths.h"
#include "query/executor/select/fast_paths/ordered_reads.h"
#include "query/executor/select/fast_paths/set_operation_counts.h"

namespace quorvane {
namespace {

struct SelectPath {
  std::string_view stage;
  /// Runs for every SELECT, so it must give up cheaply.
  bool (*applies)(const SelectCall&);
  /// Returns nothing to decline, and the next line is tried.
  std::optional<Relation> (*run)(const SelectCall&);
};

std::optional<Relation> run_generic_pipeline(const SelectCall& call) {
  return call.execution.generic_pipeline(call.query, call.wanted);
}

bool counts_table(const SelectCall& call) { return call.query.only_counts_table && only_table(call.query); }

std::optional<Relation> count_from_metadata(const SelectCall& call) {
  FixedWriter<int64_t> count(arrow::int64(), 1);
  count[0] = only_table(call.query)->live_rows;
  Relation rows(call.execution.run_state(), call.query.output_slots(), {count.finish()}, 1);
  rows.slice(call.query.offset, call.query.limit);
  return rows;
}

bool looks_up_id(const SelectCall& call) {
  const Snapshot* table = only_table(call.query);
  return table && call.query.looked_up_id && call.query.subqueries.empty() && is_clean(*table) &&
         table->locate(static_cast<RowId>(*call.query.looked_up_id));
}

// The order matters wherever two gates admit the same statement.
constexpr SelectPath kPaths[] = {
    {"fast_deep_offset", pages_by_two_columns, try_deep_offset},
    {"count_star_metadata", counts_table, count_from_metadata},
    {"fast_distinct_projection", clean<distinct_coded_columns>, run_distinct_bitsets},
    {"fast_numeric_filter_topk", sorts_ranges_by_numbers, try_fast_numeric_filter_topk},
    {"fast_not_null_topk", sorts_by_not_null_column, try_fast_not_null_topk},
    {"fast_count_distinct_scalars", clean<only_distinct_counts>, run_on_encoded_columns},
    {"fast_numeric_case_aggregation", clean<only_range_counters>, run_on_encoded_columns},
    {"fast_null_count_aggregation", clean<only_null_counters>, run_on_encoded_columns},
    {"mmap_aggregation", clean<whole_column_aggregates>, run_on_encoded_columns},
    {"fast_not_filter_count", clean<count_under_two_negations>, run_on_encoded_columns},
    {"fast_filtered_string_agg", clean<text_filter_without_index>, run_text_filter},
    {"filtered_aggregation", clean<text_equality_with_index>, run_generic_pipeline},
    {"fast_filtered_numeric_agg", clean<aggregates_under_ranges>, run_on_encoded_columns},
    {"fast_in_subquery_count", clean<count_under_in_subquery>, run_on_encoded_columns},
    {"fast_dict_scalar_count", clean<count_under_text_function>, run_text_function_count},
    {"fast_exists_count", clean<count_under_exists>, run_exists_count},
    {"fast_numeric_filter_group_by", clean<one_range_by_text>, run_on_encoded_columns},
    {"fast_fused_group_by", clean<fused_filter_by_text>, run_on_encoded_columns},
    {"filtered_aggregation", clean<aggregates_under_text_equality>, run_generic_pipeline},
    {"fast_native_string_group_by", clean<constant_text_filter_and_text_aggregates>, run_on_encoded_columns_or_hash},
    {kGenericStage, clean<constant_text_filter>, run_generic_pipeline},
    {"storage_string_eq_group_by", clean<groups_under_text_equality>, run_generic_pipeline},
    {"id_point_lookup", looks_up_id, run_generic_pipeline},
    {kIndexReadStage, follows_access_plan, index_accelerated_read},
    {"fast_transform_group_by", clean<by_substring>, run_on_encoded_columns},
    {"fast_ratio_group_by", clean<ratios_by_coded_key>, run_on_encoded_columns},
    {"fast_numeric_group_by", clean<by_integer>, run_on_encoded_columns_or_hash},
    {"fast_native_string_group_by", clean<text_aggregates_by_text>, run_on_encoded_columns_or_hash},
    {"fast_numeric_case_group_by", clean<range_counters_by_text>, run_on_encoded_columns},
    {"fast_cached_group_by", clean<by_coded_keys>, run_on_encoded_columns},
    {"fast_cached_case_count", clean<range_count_by_text>, run_on_encoded_columns},
    {"fast_order_by_length", sorts_by_length, run_generic_pipeline},
    {"fused_filter_group_order", clean<top_groups_under_text_equality>, run_top_groups},
    {"fused_between_group_agg", clean<top_groups_under_between>, run_top_groups},
    {"batched_scan_pipeline", flushed<batched_scan>, try_batched_group_by},
    {"scan_group_pipeline", flushed<scan_then_group>, run_scan_then_group},
    {"", combines_two_ranges, set_operation_from_counts},
    {"join_count_fast_path", counts_join, try_join_count_fast_path},
    {"join_preaggregated_dimension", groups_by_dimension, try_join_preaggregated_dimension},
    {"join_groupby_count_pushdown", counts_by_join_key, try_join_groupby_count_pushdown},
    {"join_bounded_full_outer", is_bounded_full_outer_join, run_hash_join},
    {kHashJoinStage, joins, run_hash_join},
};

}  // namespace

const Snapshot* only_table(const BoundSelect& query) {
  auto* table = query.sources.size() == 1 ? std::get_if<StoredTable>(&query.sources.front().rows) : nullptr;
  return table ? table->snapshot.get() : nullptr;
}

bool is_clean(const Snapshot& table) {
  auto is_changed = [](const SegmentView& view) { return view.deletion_bits || view.patches; };
  return !table.has_memtable_rows && std::ranges::none_of(table.segments, is_changed);
}

std::optional<Relation> try_fast_paths(const BoundSelect& query, const Slots& wanted, Execution& execution) {
  ExecutorContext& context = execution.context();
  if (!context.use_fast_paths) return std::nullopt;
  std::string stage;
  const SelectCall call{query, wanted, execution, stage};
  for (const SelectPath& path : kPaths) {
    if (!path.applies(call)) continue;
    stage = path.stage;
    // The queries that a runner opens on its way don't get to name the stage.
    const std::string before = context.stage.text;
    std::optional<Relation> rows = path.run(call);
    context.stage.text = before;
    if (!rows) continue;
    context.record_execution_stage(stage);
    return rows;
  }
  return std::nullopt;
}

}  // namespace quorvane
