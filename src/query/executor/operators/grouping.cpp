#include "query/executor/operators/grouping.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <numeric>

#include "base/numbers.h"
#include "base/parallel.h"
#include "data/array_writer.h"
#include "data/take_rows.h"
#include "query/executor/operators/aggregate_states.h"
#include "query/executor/operators/columns.h"
#include "query/executor/operators/group_values.h"
#include "query/executor/operators/partitioned_groups.h"
#include "query/executor/operators/work_sizes.h"

namespace quorvane {
namespace {

constexpr uint64_t kBytesPerGroup = 112;

/// Is what the aggregates need of one batch, beside its Parcel.
struct Cargo {
  std::vector<ArrayPtr> firsts;  // Has a cell for each entry, for each aggregate of the kind `first`.
  std::vector<ArrayPtr> kept;    // Has a cell for each row, for each GroupValues.

  // The folded aggregates get states if the batch has grouped itself, else values in the order of the sorted entries.
  std::vector<std::unique_ptr<AggregateStates>> states;
  PoolVector<uint32_t> state_of_place;
  std::vector<ArrayPtr> values;
};

struct Wave {
  std::vector<Parcel> parcels;
  std::vector<Cargo> cargo;
};

/// Is a piece of the result: the groups that one batch was the first to have.
struct NewGroups {
  PoolVector<GroupId> ids;
  std::vector<ArrayPtr> firsts;
};

/// Computes aggregates by keys. A key shows in the result as the value of its group's first row.
class Aggregation {
 public:
  Aggregation(ArrowSchemaPtr input, std::span<const int> keys, std::vector<Aggregate> aggregates)
      : input_(std::move(input)),
        keys_(keys.begin(), keys.end()),
        layout_(types_at(*input_, keys)),
        aggregates_(std::move(aggregates)) {
    for (const Aggregate& aggregate : aggregates_) places_.push_back(assign_place(aggregate));
  }

  TypePtr input_type(const Aggregate& aggregate) const {
    return aggregate.kind == AggregateKind::count_rows ? nullptr : input_->field(aggregate.column)->type();
  }

  void read(const Stream& input, uint64_t enough, MemoryCharge& charge, Work& work) {
    size_t wave_pieces = work_sizes().first_wave_pieces;
    for (size_t done = 0; done < input.pieces && group_count_ < enough;) {
      const size_t pieces = std::min(wave_pieces, input.pieces - done);
      Wave wave = pack_wave(input, done, pieces, work);
      done += pieces;
      uint64_t entries = entry_count(wave.parcels);
      for (const Cargo& cargo : wave.cargo) entries += cargo.kept.empty() ? 0 : cargo.kept[0]->length();
      const double waves = static_cast<double>(input.pieces - done + pieces) / pieces;
      if (entries > 0) add_wave(wave, waves, charge, work);
      // Pieces that bring few entries may come in larger waves, but the next ones may be unlike them.
      const size_t fitting = work_sizes().wave_keys * pieces / std::max<uint64_t>(entries, 1);
      wave_pieces = std::clamp(fitting, work_sizes().first_wave_pieces, work_sizes().most_wave_pieces);
    }
    if (!groups_) start(0);
    if (keys_.empty() && found_.empty() && must_answer_) add_empty_group();
    for (const auto& values : kept_) values->close(std::max<size_t>(groups_->id_limit(), 1), charge, work);
    groups_.reset();
  }

  /// Makes the input without rows one group if there are no keys.
  void always_answer() { must_answer_ = true; }

  size_t pieces() const { return found_.size(); }

  BatchPtr finish(size_t piece, const ArrowSchemaPtr& schema) const {
    const NewGroups& groups = found_[piece];
    std::vector<ArrayPtr> columns;
    for (size_t i = 0; i < aggregates_.size(); ++i) {
      if (aggregates_[i].kind == AggregateKind::first)
        columns.push_back(groups.firsts[places_[i]]);
      else if (is_folded(aggregates_[i].kind))
        columns.push_back(states_[places_[i]]->finish(groups.ids));
      else
        columns.push_back(kept_[places_[i]]->finish(aggregates_[i], groups.ids));
    }
    return make_batch(schema, groups.ids.size(), std::move(columns));
  }

 private:
  /// Returns the aggregate's place among those of its sort.
  size_t assign_place(const Aggregate& aggregate) {
    auto place_in = [](auto& list, const auto& item) {
      const size_t place = std::ranges::find(list, item) - list.begin();
      if (place == list.size()) list.push_back(item);
      return place;
    };
    if (aggregate.kind == AggregateKind::first) return place_in(first_columns_, aggregate.column);
    if (is_folded(aggregate.kind)) return place_in(folded_, aggregate);
    const bool is_count = aggregate.kind == AggregateKind::count_distinct;
    const size_t place = place_in(kept_columns_, std::pair(aggregate.column, is_count));
    if (place == kept_.size())
      kept_.push_back(is_count ? make_distinct_counts(input_type(aggregate), keys_.empty())
                               : make_value_lists(input_type(aggregate)));
    return place;
  }

  Wave pack_wave(const Stream& input, size_t first, size_t pieces, Work& work) const {
    std::vector<Wave> parts(pieces);
    parallel_for(work, pieces, [&](size_t i) {
      input.produce(first + i, [&](const BatchPtr& batch) {
        if (batch->num_rows() == 0) return true;
        Parcel& parcel = parts[i].parcels.emplace_back(layout_, columns_at(*batch, keys_), batch->num_rows());
        parts[i].cargo.push_back(pack_cargo(*batch, parcel));
        if (parcel.local && kept_.empty()) parcel.local->slot_of_row = PoolVector<uint32_t>();
        return true;
      });
    });
    Wave wave;
    for (Wave& part : parts) {
      std::ranges::move(part.parcels, std::back_inserter(wave.parcels));
      std::ranges::move(part.cargo, std::back_inserter(wave.cargo));
    }
    return wave;
  }

  Cargo pack_cargo(const arrow::RecordBatch& batch, const Parcel& parcel) const {
    Cargo cargo;
    for (int column : first_columns_) cargo.firsts.push_back(parcel.by_entry(batch.column(column)));
    for (const auto& [column, is_count] : kept_columns_) cargo.kept.push_back(batch.column(column));

    std::vector<ArrayPtr> inputs;
    for (const Aggregate& aggregate : folded_)
      inputs.push_back(input_type(aggregate) ? folded_input(aggregate, batch.column(aggregate.column)) : nullptr);
    if (parcel.local)
      fold_batch(inputs, batch.num_rows(), parcel, cargo);
    else
      sort_inputs(inputs, parcel, cargo);
    return cargo;
  }

  void fold_batch(std::span<const ArrayPtr> inputs, size_t rows, const Parcel& parcel, Cargo& cargo) const {
    const BatchGroups& local = *parcel.local;
    for (size_t i = 0; i < folded_.size(); ++i) {
      AggregateStates& states = *cargo.states.emplace_back(make_states(folded_[i], input_type(folded_[i])));
      states.grow(0, local.slots);
      if (local.slots == 1)
        states.update_first(inputs[i].get(), rows);
      else
        states.update(0, local.slot_of_row, inputs[i].get(), 0);
    }
    cargo.state_of_place.resize(parcel.size());
    for (size_t entry = 0; entry < parcel.size(); ++entry)
      cargo.state_of_place[parcel.place_of(entry)] = local.slot_of(parcel.row_of(entry));
  }

  static void sort_inputs(std::span<const ArrayPtr> inputs, const Parcel& parcel, Cargo& cargo) {
    for (size_t i = 0; i < inputs.size(); ++i) {
      const size_t same = std::ranges::find(inputs, inputs[i]) - inputs.begin();
      cargo.values.push_back(same < i ? cargo.values[same] : inputs[i] ? parcel.by_place(inputs[i]) : nullptr);
    }
  }

  void start(uint64_t expected_entries) {
    groups_.emplace(layout_, keys_.empty() ? 0 : expected_entries);
    for (const Aggregate& aggregate : folded_)
      states_.push_back(make_states(aggregate, input_type(aggregate), groups_->partition_bits()));
  }

  void add_wave(Wave& wave, double waves, MemoryCharge& charge, Work& work) {
    if (!groups_) start(entry_count(wave.parcels) * waves);
    groups_->add(wave.parcels, work, [&](const PartitionedGroups::Share& share) {
      const Cargo& cargo = wave.cargo[share.parcel];
      for (size_t i = 0; i < states_.size(); ++i) {
        states_[i]->grow(share.partition, groups_->size_of(share.partition));
        if (cargo.states.empty())
          states_[i]->update(share.partition, share.groups, cargo.values[i].get(), share.first_place);
        else
          states_[i]->merge(share.partition, share.groups, *cargo.states[i], &cargo.state_of_place[share.first_place]);
      }
    });
    for (size_t place = 0; place < kept_.size(); ++place) {
      auto batch = [&](size_t i) { return grouped_values(wave.parcels[i], wave.cargo[i].kept[place]); };
      kept_[place]->add(wave.parcels.size(), batch, charge, work);
    }
    keep_new_groups(wave, charge, work);
  }

  static GroupedValues grouped_values(const Parcel& parcel, const ArrayPtr& column) {
    FixedWriter<GroupId> ids(arrow::uint32(), column->length());
    parcel.groups_of_rows(std::span(ids.data(), column->length()));
    const GroupedValues all{ids.finish(), with_plain_nulls(column)};
    if (all.values->null_count() == 0) return all;
    const PoolVector<uint32_t> rows = valid_rows(*all.values);
    return {take_rows(*all.groups, rows), take_rows(*all.values, rows)};
  }

  void keep_new_groups(Wave& wave, MemoryCharge& charge, Work& work) {
    std::vector<NewGroups> pieces(wave.parcels.size());
    std::vector<uint64_t> bytes(pieces.size());
    parallel_for(work, pieces.size(), [&](size_t i) {
      const Parcel parcel = std::move(wave.parcels[i]);
      const Cargo cargo = std::move(wave.cargo[i]);
      const PoolVector<uint32_t> entries = parcel.new_entries();
      if (entries.empty()) return;
      const bool all_are_new = entries.size() == parcel.size();
      bytes[i] = entries.size() * kBytesPerGroup;
      for (const ArrayPtr& column : cargo.firsts) {
        pieces[i].firsts.push_back(all_are_new ? column : take_rows(*column, entries));
        bytes[i] += text_bytes(*pieces[i].firsts.back());
      }
      pieces[i].ids.resize(entries.size());
      for (size_t j = 0; j < entries.size(); ++j) pieces[i].ids[j] = parcel.group_of(entries[j]);
    });
    for (size_t i = 0; i < pieces.size(); ++i) {
      if (pieces[i].ids.empty()) continue;
      charge.add(bytes[i]);
      group_count_ += pieces[i].ids.size();
      found_.push_back(std::move(pieces[i]));
    }
  }

  void add_empty_group() {
    NewGroups& group = found_.emplace_back();
    group.ids = {0};
    for (int column : first_columns_) group.firsts.push_back(make_null_array(input_->field(column)->type(), 1));
    for (const auto& states : states_) states->grow(0, 1);
  }

  const ArrowSchemaPtr input_;
  const std::vector<int> keys_;
  const KeyLayout layout_;
  const std::vector<Aggregate> aggregates_;
  std::vector<size_t> places_;
  bool must_answer_ = false;

  std::vector<int> first_columns_;
  std::vector<Aggregate> folded_;
  std::vector<std::unique_ptr<AggregateStates>> states_;
  std::vector<std::pair<int, bool>> kept_columns_;  // Tells for each whether only a distinct count is kept.
  std::vector<std::unique_ptr<GroupValues>> kept_;

  std::optional<PartitionedGroups> groups_;
  std::vector<NewGroups> found_;
  uint64_t group_count_ = 0;
};

Aggregate first_of(int column) { return {.kind = AggregateKind::first, .column = column}; }

Stream results_of(std::shared_ptr<const Aggregation> aggregation, const ArrowSchemaPtr& schema) {
  return {schema, aggregation->pieces(), [=](size_t piece, Emit emit) { emit(aggregation->finish(piece, schema)); }};
}

}  // namespace

Stream aggregate_rows(const Stream& input, std::span<const int> keys, std::span<const Aggregate> aggregates,
                      MemoryCharge& charge, Work& work) {
  std::vector<Aggregate> columns;
  std::ranges::transform(keys, std::back_inserter(columns), first_of);
  columns.insert(columns.end(), aggregates.begin(), aggregates.end());

  auto aggregation = std::make_shared<Aggregation>(input.schema, keys, columns);
  arrow::FieldVector fields;
  for (const Aggregate& column : columns)
    fields.push_back(arrow::field("", aggregate_type(column, aggregation->input_type(column))));
  aggregation->always_answer();
  aggregation->read(input, kNoLimit, charge, work);
  return results_of(aggregation, arrow::schema(fields));
}

Stream distinct_rows(const Stream& input, std::span<const int> keys, MemoryCharge& charge, Work& work,
                     uint64_t enough) {
  std::vector<Aggregate> columns;
  for (int column = 0; column < input.schema->num_fields(); ++column) columns.push_back(first_of(column));
  auto aggregation = std::make_shared<Aggregation>(input.schema, keys, columns);
  aggregation->read(input, enough, charge, work);
  return results_of(aggregation, input.schema);
}

RowGroups number_groups(const BatchPtr& batch, std::span<const int> keys, Work& work) {
  const KeyLayout layout(types_at(*batch->schema(), keys));
  const size_t rows = batch->num_rows();
  RowGroups result;
  result.group_of_row.resize(rows);
  PartitionedGroups groups(layout, rows);
  result.first_rows = groups.add_columns(columns_at(*batch, keys), result.group_of_row, work);

  PoolVector<uint32_t> number_of_id(groups.id_limit());
  for (size_t i = 0; i < result.first_rows.size(); ++i) number_of_id[result.group_of_row[result.first_rows[i]]] = i;
  parallel_for(work, divide_up(rows, kPickableRows), [&](size_t i) {
    for (size_t row = i * kPickableRows; row < std::min<size_t>(rows, (i + 1) * kPickableRows); ++row)
      result.group_of_row[row] = number_of_id[result.group_of_row[row]];
  });
  return result;
}

}  // namespace quorvane
