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
                                                       const PartitionedKeys& parcel) const {
  std::vector<ArrayPtr> inputs;
  for (const Aggregate& aggregate : aggregates_) {
    const bool has_column = aggregate.kind != AggregateKind::count_rows;
    inputs.push_back(has_column ? folded_input(aggregate, batch.column(aggregate.column)) : nullptr);
  }
  if (parcel.local) return pack_states(inputs, batch.num_rows(), parcel);

  AggregateInputs cargo;
  for (const ArrayPtr& input : inputs) {
    const size_t earlier = std::ranges::find(inputs, input) - inputs.begin();
    if (earlier < cargo.values.size())
      cargo.values.push_back(cargo.values[earlier]);
    else
      cargo.values.push_back(input ? parcel.by_place(input) : nullptr);
  }
  return cargo;
}

StateAggregates::AggregateInputs StateAggregates::pack_states(std::span<const ArrayPtr> inputs, size_t rows,
                                                              const PartitionedKeys& parcel) const {
  const BatchGroups& local = *parcel.local;
  AggregateInputs cargo;
  for (size_t i = 0; i < aggregates_.size(); ++i) {
    AggregateStates& states = *cargo.states.emplace_back(make_states(aggregates_[i], input_types_[i]));
    states.grow(0, local.slots);
    if (local.slots == 1)
      states.update_first(inputs[i].get(), rows);
    else
      states.update(0, local.slot_of_row, inputs[i].get(), 0);
  }
  cargo.state_of_place.resize(parcel.size());
  for (size_t entry = 0; entry < parcel.size(); ++entry)
    cargo.state_of_place[parcel.place_of(entry)] = local.slot_of(parcel.row_of(entry));
  return cargo;
}

void StateAggregates::start(int partition_bits) {
  for (size_t i = 0; i < aggregates_.size(); ++i)
    states_.push_back(make_states(aggregates_[i], input_types_[i], partition_bits));
}

void StateAggregates::grow(size_t partition, size_t groups) {
  for (const auto& states : states_) states->grow(partition, groups);
}

void StateAggregates::prefetch(const AggregateInputs& cargo, const PartitionedGroups::PartitionSlice& share) {
  for (const ArrayPtr& values : cargo.values)
    if (values && arrow::is_numeric(values->type_id()))
      prefetch_all(values->data()->GetValues<uint64_t>(1) + share.first_place, share.groups.size());
}

void StateAggregates::fold(const AggregateInputs& cargo, const PartitionedGroups::PartitionSlice& share) {
  for (size_t i = 0; i < states_.size(); ++i) {
    if (cargo.states.empty())
      states_[i]->update(share.partition, share.groups, cargo.values[i].get(), share.first_place);
    else
      states_[i]->merge(share.partition, share.groups, *cargo.states[i], &cargo.state_of_place[share.first_place]);
  }
}

}  // namespace quorvane
