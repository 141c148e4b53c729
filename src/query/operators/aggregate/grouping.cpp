#include "query/operators/aggregate/grouping.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>

#include "base/numbers.h"
#include "base/parallel.h"
#include "data/array_writer.h"
#include "data/take_rows.h"
#include "data/text_column.h"
#include "query/operators/aggregate/group_values.h"
#include "query/operators/aggregate/partitioned_groups.h"
#include "query/operators/aggregate/state_aggregates.h"
#include "query/operators/columns.h"
#include "query/operators/work_sizes.h"

namespace quorvane {
namespace {

constexpr uint64_t kWeightOfBatch = 64;

/// What the aggregates need of one batch, beside its PartitionedKeys.
struct AggregateInputs {
  std::vector<ArrayPtr> firsts;  // One cell for each entry.
  StateAggregates::AggregateInputs states;
  std::vector<ArrayPtr> kept;  // One cell for each row.
};

struct Round {
  std::vector<PartitionedKeys> batches;
  std::vector<AggregateInputs> inputs;
  uint64_t weight = 0;  // A measure of memory: its entries and rows, and a constant for each batch.

  void append(Round later) {
    std::ranges::move(later.batches, std::back_inserter(batches));
    std::ranges::move(later.inputs, std::back_inserter(inputs));
    weight += later.weight;
  }
};

/// One morsel of the result: the groups that first appeared in one batch.
struct NewGroups {
  PoolVector<GroupId> ids;
  std::vector<ArrayPtr> firsts;
  uint64_t bytes = 0;
};

GroupedValues grouped_values(const PartitionedKeys& keys, const ArrayPtr& column) {
  FixedWriter<GroupId> ids(arrow::uint32(), column->length());
  keys.groups_of_rows(std::span(ids.data(), column->length()));
  const GroupedValues all{ids.finish(), with_plain_nulls(column)};
  if (all.values->null_count() == 0) return all;
  const PoolVector<uint32_t> rows = valid_rows(*all.values);
  return {take_rows(*all.groups, rows), take_rows(*all.values, rows)};
}

NewGroups new_groups_of(const PartitionedKeys& keys, std::span<const ArrayPtr> firsts) {
  const PoolVector<uint32_t> entries = keys.new_entries();
  NewGroups groups{.ids = PoolVector<GroupId>(entries.size()), .bytes = entries.size() * kBytesPerGroup};
  if (entries.empty()) return groups;
  for (size_t i = 0; i < entries.size(); ++i) groups.ids[i] = keys.group_of(entries[i]);
  for (const ArrayPtr& column : firsts) {
    groups.firsts.push_back(entries.size() == keys.size() ? column : take_rows(*column, entries));
    groups.bytes += text_bytes(*groups.firsts.back());
  }
  return groups;
}

/// Returns the index of an item in a list, after appending it if it is new.
template <class T>
size_t place_in(std::vector<T>& list, const T& item) {
  const size_t place = std::ranges::find(list, item) - list.begin();
  if (place == list.size()) list.push_back(item);
  return place;
}

/// Partitioned hash aggregation. It knows three sorts of aggregates: values of a group's first row (which is also how
/// keys are output), aggregates with a fixed-size state, and holistic aggregates, which keep their values.
class Aggregation {
 public:
  Aggregation(ArrowSchemaPtr input, std::span<const int> keys, std::vector<Aggregate> aggregates, MemoryCharge* charge,
              CallContext& context)
      : input_(std::move(input)),
        keys_(keys.begin(), keys.end()),
        layout_(types_at(*input_, keys)),
        aggregates_(std::move(aggregates)),
        charge_(charge),
        context_(context) {
    for (const Aggregate& aggregate : aggregates_) places_.push_back(assign_place(aggregate));
  }

  void read(const Stream& input, uint64_t enough) {
    const WorkSizes& sizes = work_sizes();
    size_t round_morsels = sizes.first_round_morsels;
    for (size_t done = 0; done < input.morsels && group_count_ < enough;) {
      const size_t morsels = std::min(round_morsels, input.morsels - done);
      const uint64_t weight = read_morsels(input, done, morsels, enough);
      done += morsels;
      // Light morsels allow larger rounds, but only up to a limit, since the next morsels may be heavier.
      round_morsels =
          std::clamp(sizes.round_keys * morsels / (weight + 1), sizes.first_round_morsels, sizes.max_round_morsels);
    }
    if (!groups_) start(0);
    const size_t id_limit = std::max<size_t>(groups_->id_limit(), 1);
    groups_.reset();
    for (const auto& values : kept_) values->close(id_limit, *charge_, context_);
  }

  /// Adds a group without rows, after `read` has found none.
  void add_empty_group() {
    NewGroups& group = found_.emplace_back(NewGroups{.ids = {0}});
    for (int column : first_columns_) group.firsts.push_back(make_null_array(input_->field(column)->type(), 1));
    states_.grow(0, 1);
  }

  size_t morsels() const { return found_.size(); }

  BatchPtr finish(size_t morsel, const ArrowSchemaPtr& schema) const {
    const NewGroups& groups = found_[morsel];
    std::vector<ArrayPtr> columns;
    for (size_t i = 0; i < aggregates_.size(); ++i) {
      if (aggregates_[i].kind == AggregateKind::first)
        columns.push_back(first_values(groups, places_[i]));
      else if (definition_of(aggregates_[i].kind).make_states)
        columns.push_back(states_.finish(places_[i], groups.ids));
      else
        columns.push_back(kept_[places_[i]]->finish(aggregates_[i], groups.ids));
    }
    return make_batch(schema, groups.ids.size(), std::move(columns));
  }

 private:
  ArrayPtr first_values(const NewGroups& groups, size_t place) const {
    const bool is_key = std::ranges::count(keys_, first_columns_[place]) > 0;
    return is_key ? with_canonical_floats(groups.firsts[place]) : groups.firsts[place];
  }

  /// Returns the aggregate's index among those of its sort.
  size_t assign_place(const Aggregate& aggregate) {
    if (aggregate.kind == AggregateKind::first) return place_in(first_columns_, aggregate.column);
    const AggregateDefinition& definition = definition_of(aggregate.kind);
    if (definition.make_states) return states_.add(aggregate, input_type(aggregate, *input_));
    const size_t place = place_in(kept_columns_, std::pair(aggregate.column, definition.make_values));
    if (place == kept_.size()) kept_.push_back(definition.make_values(input_type(aggregate, *input_), keys_.empty()));
    return place;
  }

  /// Returns the total weight of the morsels.
  uint64_t read_morsels(const Stream& input, size_t first, size_t count, uint64_t enough) {
    std::vector<Round> parts(count);
    auto is_heavy = [](const Round& part) { return part.weight > work_sizes().morsel_keys; };
    parallel_for(context_, count, [&](size_t i) {
      input.produce(first + i, [&](const BatchPtr& batch) {
        pack(*batch, parts[i]);
        return !is_heavy(parts[i]);
      });
    });

    const size_t rounds = divide_up(input.morsels - first, count);
    uint64_t weight = 0;
    Round round;
    round.batches.reserve(count);
    for (size_t i = 0; i < count; ++i) {
      weight += parts[i].weight;
      if (!is_heavy(parts[i])) {
        round.append(std::move(parts[i]));
        continue;
      }
      // A task can't wait for a round to be added, so a morsel that is too heavy to hold runs again on this thread.
      parts[i] = {};
      input.produce(first + i, [&](const BatchPtr& batch) {
        pack(*batch, round);
        if (round.weight >= work_sizes().round_keys) add_round(std::exchange(round, {}), rounds);
        return group_count_ < enough;
      });
      if (group_count_ >= enough) return weight;
    }
    add_round(std::move(round), rounds);
    return weight;
  }

  void pack(const arrow::RecordBatch& batch, Round& round) const {
    if (batch.num_rows() == 0) return;
    PartitionedKeys& keys = round.batches.emplace_back(layout_, columns_at(batch, keys_), batch.num_rows());
    round.inputs.push_back(pack_inputs(batch, keys));
    if (keys.local && kept_.empty()) keys.local->slot_of_row = PoolVector<uint32_t>();
    round.weight += kWeightOfBatch + (kept_.empty() ? keys.size() : batch.num_rows());
  }

  AggregateInputs pack_inputs(const arrow::RecordBatch& batch, const PartitionedKeys& keys) const {
    AggregateInputs inputs{.states = states_.pack(batch, keys)};
    for (int column : first_columns_) inputs.firsts.push_back(keys.by_entry(batch.column(column)));
    for (const auto& [column, make_values] : kept_columns_) inputs.kept.push_back(batch.column(column));
    return inputs;
  }

  void start(uint64_t expected_entries) {
    groups_.emplace(layout_, keys_.empty() ? 0 : expected_entries);
    states_.start(groups_->partition_bits());
  }

  /// The first round fixes the number of partitions, on the assumption that `rounds` similar ones will come.
  void add_round(Round round, size_t rounds) {
    if (round.batches.empty()) return;
    if (!groups_) start(entry_count(round.batches) * rounds);
    groups_->add(round.batches, context_, [&](std::span<const PartitionedGroups::PartitionSlice> slices) {
      states_.grow(slices[0].partition, groups_->size_of(slices[0].partition));
      for (size_t i = 0; i < slices.size(); ++i) {
        if (i + 1 < slices.size()) states_.prefetch(round.inputs[slices[i + 1].batch].states, slices[i + 1]);
        states_.accumulate(round.inputs[slices[i].batch].states, slices[i]);
      }
    });
    auto find_new = [&](size_t i) {
      round.inputs[i].states = {};  // Freeing it in the task spares the calling thread.
      return new_groups_of(round.batches[i], std::exchange(round.inputs[i].firsts, {}));
    };
    for (NewGroups& groups : map_ordered(context_, round.batches.size(), find_new)) {
      if (groups.ids.empty()) continue;
      if (charge_) charge_->add(groups.bytes);
      group_count_ += groups.ids.size();
      found_.push_back(std::move(groups));
    }
    for (size_t place = 0; place < kept_.size(); ++place) {
      auto batch = [&](size_t i) { return grouped_values(round.batches[i], round.inputs[i].kept[place]); };
      kept_[place]->add(round.batches.size(), batch, *charge_, context_);
    }
  }

  const ArrowSchemaPtr input_;
  const std::vector<int> keys_;
  const KeyLayout layout_;
  const std::vector<Aggregate> aggregates_;
  std::vector<size_t> places_;
  MemoryCharge* charge_;  // Null for DISTINCT, which keeps no values for aggregates.
  CallContext& context_;

  std::vector<int> first_columns_;
  StateAggregates states_;
  std::vector<std::pair<int, decltype(AggregateDefinition::make_values)>> kept_columns_;
  std::vector<std::unique_ptr<GroupValues>> kept_;

  std::optional<PartitionedGroups> groups_;
  std::vector<NewGroups> found_;
  uint64_t group_count_ = 0;
};

Aggregate first_of(int column) { return {.kind = AggregateKind::first, .column = column}; }

Stream results_of(std::shared_ptr<const Aggregation> aggregation, const ArrowSchemaPtr& schema) {
  return {schema, aggregation->morsels(), [=](size_t morsel, Emit emit) { emit(aggregation->finish(morsel, schema)); }};
}

}  // namespace

TypePtr input_type(const Aggregate& aggregate, const arrow::Schema& input) {
  return aggregate.kind == AggregateKind::count_rows ? nullptr : input.field(aggregate.column)->type();
}

ArrowSchemaPtr schema_of_groups(const arrow::Schema& input, std::span<const int> keys,
                                std::span<const Aggregate> aggregates) {
  arrow::FieldVector fields;
  auto add = [&](const Aggregate& column) {
    fields.push_back(arrow::field("", aggregate_type(column, input_type(column, input))));
  };
  for (int key : keys) add(first_of(key));
  std::ranges::for_each(aggregates, add);
  return arrow::schema(std::move(fields));
}

Stream aggregate_rows(const Stream& input, std::span<const int> keys, std::span<const Aggregate> aggregates,
                      MemoryCharge& charge, CallContext& context) {
  std::vector<Aggregate> columns;
  std::ranges::transform(keys, std::back_inserter(columns), first_of);
  columns.insert(columns.end(), aggregates.begin(), aggregates.end());

  const ArrowSchemaPtr schema = schema_of_groups(*input.schema, keys, aggregates);
  auto aggregation = std::make_shared<Aggregation>(input.schema, keys, columns, &charge, context);
  aggregation->read(input, kNoLimit);
  if (keys.empty() && aggregation->morsels() == 0) aggregation->add_empty_group();
  return results_of(aggregation, schema);
}

Stream distinct_rows(const Stream& input, std::span<const int> keys, CallContext& context, uint64_t enough) {
  std::vector<Aggregate> columns;
  for (int column = 0; column < input.schema->num_fields(); ++column) columns.push_back(first_of(column));
  auto aggregation = std::make_shared<Aggregation>(input.schema, keys, columns, nullptr, context);
  aggregation->read(input, enough);
  return results_of(aggregation, input.schema);
}

GroupAssignment number_groups(const BatchPtr& batch, std::span<const int> keys, CallContext& context) {
  const KeyLayout layout(types_at(*batch->schema(), keys));
  const size_t rows = batch->num_rows();
  GroupAssignment result;
  result.group_of_row.resize(rows);
  PartitionedGroups groups(layout, rows);
  result.first_rows = groups.add_columns(columns_at(*batch, keys), result.group_of_row, context);

  PoolVector<uint32_t> number_of_id(groups.id_limit());
  for (size_t i = 0; i < result.first_rows.size(); ++i) number_of_id[result.group_of_row[result.first_rows[i]]] = i;
  parallel_for(context, divide_up(rows, kMorselRows), [&](size_t i) {
    for (size_t row = i * kMorselRows; row < std::min<size_t>(rows, (i + 1) * kMorselRows); ++row)
      result.group_of_row[row] = number_of_id[result.group_of_row[row]];
  });
  return result;
}

}  // namespace quorvane
