#include "query/operators/aggregate/state_aggregates.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>

#include "base/prefetch.h"

namespace quorvane {

size_t StateAggregates::add(const Aggregate& aggregate, TypePtr input) {
  const size_t number = std::ranges::find(aggregates_, aggregate) - aggregates_.begin();
  if (number < aggregates_.size()) return number;
  aggregates_.push_back(aggregate);
  input_types_.push_back(std::move(input));
  return number;
}

StateAggregates::AggregateInputs StateAggregates::pack(const arrow::RecordBatch& batch,
                                                       const PartitionedKeys& keys) const {
  std::vector<ArrayPtr> inputs;
  for (const Aggregate& aggregate : aggregates_) {
    const bool has_column = aggregate.kind != AggregateKind::count_rows;
    inputs.push_back(has_column ? state_input(aggregate, batch.column(aggregate.column)) : nullptr);
  }
  if (keys.local) return pack_states(inputs, batch.num_rows(), keys);

  AggregateInputs packed;
  for (const ArrayPtr& input : inputs) {
    const size_t earlier = std::ranges::find(inputs, input) - inputs.begin();
    if (earlier < packed.values.size())
      packed.values.push_back(packed.values[earlier]);
    else
      packed.values.push_back(input ? keys.by_place(input) : nullptr);
  }
  return packed;
}

StateAggregates::AggregateInputs StateAggregates::pack_states(std::span<const ArrayPtr> inputs, size_t rows,
                                                              const PartitionedKeys& keys) const {
  const BatchGroups& local = *keys.local;
  AggregateInputs packed;
  for (size_t i = 0; i < aggregates_.size(); ++i) {
    AggregateStates& states = *packed.states.emplace_back(make_states(aggregates_[i], input_types_[i]));
    states.grow(0, local.slots);
    if (local.slots == 1)
      states.update_first(inputs[i].get(), rows);
    else
      states.update(0, local.slot_of_row, inputs[i].get(), 0);
  }
  packed.state_of_place.resize(keys.size());
  for (size_t entry = 0; entry < keys.size(); ++entry)
    packed.state_of_place[keys.place_of(entry)] = local.slot_of(keys.row_of(entry));
  return packed;
}

void StateAggregates::start(int partition_bits) {
  for (size_t i = 0; i < aggregates_.size(); ++i)
    states_.push_back(make_states(aggregates_[i], input_types_[i], partition_bits));
}

void StateAggregates::grow(size_t partition, size_t groups) {
  for (const auto& states : states_) states->grow(partition, groups);
}

void StateAggregates::prefetch(const AggregateInputs& inputs, const PartitionedGroups::PartitionSlice& slice) {
  for (const ArrayPtr& values : inputs.values)
    if (values && arrow::is_numeric(values->type_id()))
      prefetch_all(values->data()->GetValues<uint64_t>(1) + slice.first_place, slice.groups.size());
}

void StateAggregates::accumulate(const AggregateInputs& inputs, const PartitionedGroups::PartitionSlice& slice) {
  for (size_t i = 0; i < states_.size(); ++i) {
    if (inputs.states.empty())
      states_[i]->update(slice.partition, slice.groups, inputs.values[i].get(), slice.first_place);
    else
      states_[i]->merge(slice.partition, slice.groups, *inputs.states[i], &inputs.state_of_place[slice.first_place]);
  }
}

}  // namespace quorvane
