#include "query/executor/select/fast_paths.h"

#include <arrow/type.h>

#include <algorithm>

#include "data/array_writer.h"

namespace quorvane {
namespace {

struct SelectPath {
  std::string_view stage;
  bool (*applies)(const SelectCall&);
  /// Null if the generic pipeline runs under this name. A runner returns nothing to decline.
  std::optional<Relation> (*run)(const SelectCall&) = nullptr;
};

/// Returns the table if it is the only source.
const Snapshot* only_table(const BoundSelect& query) {
  auto* table = query.sources.size() == 1 ? std::get_if<StoredTable>(&query.sources.front().rows) : nullptr;
  return table ? table->snapshot.get() : nullptr;
}

/// Tells whether the table file alone says what the table holds.
bool is_clean(const Snapshot& table) {
  auto is_changed = [](const SegmentView& view) { return view.deletion_bits || view.patches; };
  return table.stored_segments == table.segments.size() && std::ranges::none_of(table.segments, is_changed);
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

constexpr SelectPath kPaths[] = {
    {"count_star_metadata", counts_table, count_from_metadata},
    {"id_point_lookup", looks_up_id},
    {"hash_join", joins},
};

}  // namespace

std::optional<Relation> try_fast_paths(const SelectCall& call) {
  ExecutorContext& context = call.execution.context();
  if (!context.use_fast_paths) return std::nullopt;
  for (const SelectPath& path : kPaths) {
    // Whether a mere name applies matters only while stages are recorded.
    if ((!path.run && !context.stage) || !path.applies(call)) continue;
    context.record_execution_stage(path.stage);
    if (!path.run) continue;
    if (auto rows = path.run(call)) return rows;
  }
  return std::nullopt;
}

}  // namespace quorvane
