// Runs a vector search in FROM. While its input is still a table scan, the search reads the vectors in place and only
// the hits are gathered (late materialisation). Any other input is materialized and searched as one batch.
#include <arrow/record_batch.h>

#include <algorithm>

#include "data/array_writer.h"
#include "data/take_rows.h"
#include "query/executor/select/execution.h"
#include "query/executor/select/text_searches.h"
#include "storage/scan/read.h"
#include "storage/scan/vector_search.h"

namespace quorvane {
namespace {

struct Found {
  TopkHits hits;
  BatchPtr rows;  // One for each hit.
};

Found search_table(const NearestRows& search, Relation& input, const Slots& carried, CallContext& context) {
  const TableScan& table = *input.table_scan();
  const int column = table.columns[input.position(*search.vectors)];
  std::optional<std::vector<Selection>> passed;
  if (!table.passes_every_row()) passed = find_rows(table.start(context));
  TopkHits hits = batch_topk_vectors(*table.snapshot, column, passed ? &*passed : nullptr, {&search.query, 1}, search.k,
                                     search.scoring, context)
                      .front();
  std::vector<RowPosition> positions;
  for (const TopkHit& hit : hits) positions.push_back(RowPosition{hit.position});
  input.keep(carried);
  return {std::move(hits), read(*table.snapshot, {.columns = table.columns, .rows = positions}, context)};
}

Found search_batch(const NearestRows& search, Relation& input, const Slots& carried, CallContext& context) {
  const ArrayPtr vectors = input.batch()->column(input.position(*search.vectors));
  TopkHits hits = vectors->length() > 0 ? topk_arrow_column(vectors, search.query, search.k, context) : TopkHits();
  std::vector<uint32_t> rows;
  for (const TopkHit& hit : hits) rows.push_back(hit.position);
  input.keep(carried);
  return {std::move(hits), take_rows(*input.batch(), rows, context)};
}

Found find_nearest(const NearestRows& search, Relation& input, const Slots& carried, const RunState& run) {
  const SlotDefinition* vectors = search.vectors ? &run.slots[*search.vectors] : nullptr;
  if (vectors && (vectors->type->id() == arrow::Type::FIXED_SIZE_LIST || vectors->type->id() == arrow::Type::BINARY)) {
    const bool is_in_table = input.table_scan() && !search.row_number;
    return (is_in_table ? search_table : search_batch)(search, input, carried, run.context);
  }
  // An input without rows has no hits, whatever the column is.
  input.keep(carried);
  input.slice(0, vectors && vectors->is_dimensionless_vector ? 0 : 1);
  if (BatchPtr none = input.batch(); none->num_rows() == 0) return {{}, none};
  throw Error{ErrorKind::invalid_input, "topk_distance: column '", search.column_name,
              vectors ? "' is not a vector column" : "' not found"};
}

ArrayPtr row_numbers_of(const TopkHits& hits) {
  FixedWriter<int64_t> numbers(arrow::int64(), hits.size());
  std::ranges::transform(hits, numbers.data(), &TopkHit::position);
  return numbers.finish();
}

}  // namespace

Relation Execution::open_nearest_rows(const NearestRows& search, Slots wanted) {
  if (search.shape == NearestRows::Shape::table) context_.record_execution_stage("topk_distance");
  const ExecutionStage stage = context_.stage;

  std::erase_if(wanted, [&](Slot slot) { return slot == search.distance || slot == search.row_number; });
  const Slots searched = search.vectors ? slot_union(wanted, {*search.vectors}) : wanted;
  run_text_searches(*search.rows, context_);
  Relation input = generic_pipeline(*search.rows, searched);
  project(input, searched);
  const Found found = find_nearest(search, input, wanted, run_);

  context_.stage = stage;  // The input does not get to name the stage.
  if (search.shape == NearestRows::Shape::explode) context_.record_execution_stage("topk_explode");

  std::vector<ArrayPtr> columns = found.rows->columns();
  if (search.row_number) {
    wanted.push_back(*search.row_number);
    columns.push_back(row_numbers_of(found.hits));
  }
  FixedWriter<double> distances(arrow::float64(), found.hits.size());
  topk_distances_to_f64(found.hits, distances.data());
  wanted.push_back(search.distance);
  columns.push_back(distances.finish());
  return Relation(run_, std::move(wanted), std::move(columns), found.hits.size());
}

}  // namespace quorvane
