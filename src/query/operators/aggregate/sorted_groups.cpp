#include "query/operators/aggregate/sorted_groups.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <numeric>

#include "base/assert.h"
#include "data/array_writer.h"
#include "data/take_rows.h"
#include "query/operators/aggregate/aggregate_states.h"
#include "query/operators/aggregate/grouping.h"
#include "query/operators/columns.h"
#include "query/operators/map_batches.h"

namespace quorvane {
namespace {

/// The groups of one batch.
struct Runs {
  ArrayPtr keys;
  int64_t first_key = 0, last_key = 0;
  std::vector<std::unique_ptr<AggregateStates>> states = {};
  uint32_t merged = 0;  // 1 if the first group has been merged into an earlier batch.

  uint32_t size() const { return keys->length() - merged; }
};

Runs aggregate_batch(const arrow::RecordBatch& batch, int key, std::span<const Aggregate> aggregates) {
  const ArrayPtr wide = widened(batch.column(key));
  const std::span keys(wide->data()->GetValues<int64_t>(1), batch.num_rows());
  QV_ASSERT(wide->null_count() == 0 && std::ranges::is_sorted(keys));
  PoolVector<uint32_t> run_of_row(keys.size()), starts(keys.size());
  uint32_t run = run_of_row[0] = starts[0] = 0;
  for (size_t row = 1; row < keys.size(); ++row) {
    starts[run + 1] = row;
    run_of_row[row] = run += keys[row] != keys[row - 1];
  }
  starts.resize(run + 1);

  Runs runs{take_rows(*batch.column(key), starts), keys.front(), keys.back()};
  for (const Aggregate& aggregate : aggregates) {
    const TypePtr type = input_type(aggregate, *batch.schema());
    AggregateStates& states = *runs.states.emplace_back(make_states(aggregate, type));
    states.grow(0, starts.size());
    states.update(0, run_of_row, type ? state_input(aggregate, batch.column(aggregate.column)).get() : nullptr, 0);
  }
  return runs;
}

/// Appends the groups of the next batch, and returns how many of them are new.
uint32_t append(std::vector<Runs>& all, Runs next) {
  if (!all.empty() && all.back().last_key == next.first_key) {
    const uint32_t last = all.back().keys->length() - 1, first = 0;
    for (size_t i = 0; i < next.states.size(); ++i) all.back().states[i]->merge(0, {&last, 1}, *next.states[i], &first);
    next.merged = 1;
  }
  return next.size() > 0 ? all.emplace_back(std::move(next)).size() : 0;
}

BatchPtr finish(const Runs& runs, const ArrowSchemaPtr& schema) {
  PoolVector<uint32_t> groups(runs.size());
  std::iota(groups.begin(), groups.end(), runs.merged);
  std::vector<ArrayPtr> columns{runs.keys->Slice(runs.merged)};
  for (const auto& states : runs.states) columns.push_back(states->finish(groups));
  return make_batch(schema, runs.size(), std::move(columns));
}

}  // namespace

Stream aggregate_sorted_rows(const Stream& input, int key, std::span<const Aggregate> aggregates, MemoryCharge& charge,
                             CallContext& context) {
  auto all = std::make_shared<std::vector<Runs>>();
  for (Rounds round(input.morsels, Rounds::kLargestRound); round; round.advance()) {
    auto aggregate = [&](const arrow::RecordBatch& batch) { return aggregate_batch(batch, key, aggregates); };
    for (Runs& runs : map_batches(input, round, context, aggregate))
      charge.add(append(*all, std::move(runs)) * kBytesPerGroup);
  }
  const ArrowSchemaPtr schema = schema_of_groups(*input.schema, {&key, 1}, aggregates);
  return {schema, all->size(), [all, schema](size_t morsel, Emit emit) { emit(finish((*all)[morsel], schema)); }};
}

}  // namespace quorvane
