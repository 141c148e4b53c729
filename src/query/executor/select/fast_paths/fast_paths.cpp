#include "query/executor/select/fast_paths/fast_paths.h"

#include <arrow/type.h>

#include <algorithm>

#include "data/array_writer.h"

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

bool joins(const SelectCall& call) { return call.query.sources.size() > 1; }

// The order matters wherever two gates admit the same statement.
constexpr SelectPath kPaths[] = {
    {"count_star_metadata", counts_table, count_from_metadata},
    {"id_point_lookup", looks_up_id, run_generic_pipeline},
    {"hash_join", joins, run_generic_pipeline},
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
    const ExecutionStage before = context.stage;
    std::optional<Relation> rows = path.run(call);
    context.stage = before;
    if (!rows) continue;
    context.record_execution_stage(stage);
    return rows;
  }
  return std::nullopt;
}

}  // namespace quorvane
