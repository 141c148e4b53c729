// FROM and WHERE: opens each kind of source.
#include <arrow/record_batch.h>

#include <algorithm>

#include "query/executor/index_use.h"
#include "query/executor/select/execution.h"
#include "query/executor/select/join_pipeline.h"
#include "query/operators/explode.h"

namespace quorvane {
namespace {

/// Tells whether the SELECT has windows, and nothing after them that depends on which rows there are.
bool ends_with_windows(const BoundSelect& select, const SlotTable& slots) {
  auto needs_all_rows = [&](Slot slot) { return slots[slot].expression && slots[slot].expression->needs_all_rows(); };
  return !select.windows.empty() && select.distinct.empty() && select.distinct_on.empty() && select.offset == 0 &&
         select.limit == kNoLimit && std::ranges::none_of(select.output_slots(), needs_all_rows);
}

/// Lets the scan of a large table start from its indexes wherever they leave few rows.
void try_indexes(TableScan& scan, const TableRef& name, CallContext& context) {
  const IndexDefinitions indexes = indexes_worth_asking(name, *scan.snapshot, scan.filter);
  if (!indexes.empty()) scan.start_from_indexes(*name.table(), indexes, context);
}

}  // namespace

Relation Execution::join_sources(const BoundSelect& select, const Slots& later) {
  if (select.sources.size() > 1) return std::make_unique<JoinPipeline>(*this, select)->join(later);
  return open_source(select.sources.front(), select.where, later, !select.has_access_plan());
}

Relation Execution::open_source(const BoundSource& source, const Conditions& conditions, const Slots& later,
                                bool may_use_indexes) {
  if (auto* derived = std::get_if<DerivedTable>(&source.rows);
      derived && ends_with_windows(*derived->select, run_.slots))
    note_row_number_limits(*derived->select, conditions);
  auto wanted = [&] { return required_slots(source.columns, slot_union(later, slots_read(conditions))); };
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
  const Conditions rest = rows.push_down(conditions);
  if (auto* table = std::get_if<StoredTable>(&source.rows)) {
    run_.joins.add_source(table->snapshot);
    if (may_use_indexes && context_.use_fast_paths) try_indexes(*rows.table_scan(), table->table, context_);
  }
  filter(rows, rest, later);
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
  run_.joins.add_source(*shared.rows);
  return Relation(run_, those_read(columns), shared.rows->columns(), shared.rows->num_rows());
}

void Execution::add_lateral_view(Relation& rows, const BoundSource& view, const Slots& later) {
  const Slots repeated = required_columns(rows, later);
  const Slots columns = slot_list(repeated, view.columns);

  if (auto* list = std::get_if<Explode>(&view.rows)) {
    Explosion explosion{rows.position(list->text), rows.positions(repeated), view.columns.size() == 2, list->outer};
    rows = Relation(run_, columns, explode(rows.take_stream(), std::move(explosion)), {&rows});
    return;
  }
  const std::vector<Slots>& stacked = std::get<Stack>(view.rows).rows;
  if (stacked.size() > 1) rows.batch();
  std::vector<Relation> blocks(stacked.size(), rows);
  for (size_t i = 0; i < stacked.size(); ++i) {
    blocks[i].keep(slot_list(repeated, stacked[i]));
    blocks[i].rename(columns);
  }
  rows = unite_all(blocks);
}

}  // namespace quorvane
