#include "query/operators/aggregate/grouping.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>

#include "base/numbers.h"
#include "base/parallel.h"
#include "data/array_writer.h"
#include "data/take_rows.h"
#include "query/operators/aggregate/group_values.h"
#include "query/operators/aggregate/partitioned_groups.h"
#include "query/operators/aggregate/state_aggregates.h"
#include "query/operators/columns.h"
#include "query/operators/work_sizes.h"

namespace quorvane {
namespace {

constexpr uint64_t kBytesPerGroup = 112;
constexpr uint64_t kWeightOfParcel = 64;

/// Is what the aggregates need of one batch, beside its Parcel.
struct AggregateInputs {
  std::vector<ArrayPtr> firsts;  // Has a cell for each entry.
  StateAggregates::AggregateInputs folded;
  std::vector<ArrayPtr> kept;  // Has a cell for each row.
};

struct Wave {
  std::vector<PartitionedKeys> parcels;
  std::vector<AggregateInputs> cargo;
  uint64_t weight = 0;  // Counts the entries and rows that it holds, and some for each parcel.

  void append(Wave later) {
    std::ranges::move(later.parcels, std::back_inserter(parcels));
    std::ranges::move(later.cargo, std::back_inserter(cargo));
    weight += later.weight;
  }
};

/// Is a piece of the result: the groups that one batch was the first to have.
struct NewGroups {
  PoolVector<GroupId> ids;
  std::vector<ArrayPtr> firsts;
  uint64_t bytes = 0;
};

GroupedValues grouped_values(const PartitionedKeys& parcel, const ArrayPtr& column) {
  FixedWriter<GroupId> ids(arrow::uint32(), column->length());
  parcel.groups_of_rows(std::span(ids.data(), column->length()));
  const GroupedValues all{ids.finish(), with_plain_nulls(column)};
  if (all.values->null_count() == 0) return all;
  const PoolVector<uint32_t> rows = valid_rows(*all.values);
  return {take_rows(*all.groups, rows), take_rows(*all.values, rows)};
}

NewGroups new_groups_of(const PartitionedKeys& parcel, std::span<const ArrayPtr> firsts) {
  const PoolVector<uint32_t> entries = parcel.new_entries();
  NewGroups groups{.ids = PoolVector<GroupId>(entries.size()), .bytes = entries.size() * kBytesPerGroup};
  if (entries.empty()) return groups;
  for (size_t i = 0; i < entries.size(); ++i) groups.ids[i] = parcel.group_of(entries[i]);
  for (const ArrayPtr& column : firsts) {
    groups.firsts.push_back(entries.size() == parcel.size() ? column : take_rows(*column, entries));
    groups.bytes += text_bytes(*groups.firsts.back());
  }
  return groups;
}

/// Returns the place of an item in a list, to which it is added if it is new.
template <class T>
size_t place_in(std::vector<T>& list, const T& item) {
  const size_t place = std::ranges::find(list, item) - list.begin();
  if (place == list.size()) list.push_back(item);
  return place;
}

/// Computes aggregates by keys. They are of three sorts: the values of first rows, which also show the keys, those
/// that are folded, and those that keep values.
class Aggregation {
 public:
  Aggregation(ArrowSchemaPtr input, std::span<const int> keys, std::vector<Aggregate> aggregates, MemoryCharge& charge,
              CallContext& context)
      : input_(std::move(input)),
        keys_(keys.begin(), keys.end()),
        layout_(types_at(*input_, keys)),
        aggregates_(std::move(aggregates)),
        charge_(charge),
        context_(context) {
    for (const Aggregate& aggregate : aggregates_) places_.push_back(assign_place(aggregate));
  }

  TypePtr input_type(const Aggregate& aggregate) const {
    return aggregate.kind == AggregateKind::count_rows ? nullptr : input_->field(aggregate.column)->type();
  }

  void read(const Stream& input, uint64_t enough) {
    const WorkSizes& sizes = work_sizes();
    size_t wave_pieces = sizes.first_wave_pieces;
    for (size_t done = 0; done < input.pieces && group_count_ < enough;) {
      const size_t pieces = std::min(wave_pieces, input.pieces - done);
      const uint64_t weight = read_pieces(input, done, pieces, enough);
      done += pieces;
      // Light pieces may come in larger waves, but the next ones may be unlike them.
      wave_pieces =
          std::clamp(sizes.wave_keys * pieces / (weight + 1), sizes.first_wave_pieces, sizes.most_wave_pieces);
    }
    if (!groups_) start(0);
    const size_t id_limit = std::max<size_t>(groups_->id_limit(), 1);
    groups_.reset();
    for (const auto& values : kept_) values->close(id_limit, charge_, context_);
  }

  /// Adds a group without rows, after `read` has found none.
  void add_empty_group() {
    NewGroups& group = found_.emplace_back(NewGroups{.ids = {0}});
    for (int column : first_columns_) group.firsts.push_back(make_null_array(input_->field(column)->type(), 1));
    folded_.grow(0, 1);
  }

  size_t pieces() const { return found_.size(); }

  BatchPtr finish(size_t piece, const ArrowSchemaPtr& schema) const {
    const NewGroups& groups = found_[piece];
    std::vector<ArrayPtr> columns;
    for (size_t i = 0; i < aggregates_.size(); ++i) {
      if (aggregates_[i].kind == AggregateKind::first)
        columns.push_back(groups.firsts[places_[i]]);
      else if (is_folded(aggregates_[i].kind))
        columns.push_back(folded_.finish(places_[i], groups.ids));
      else
        columns.push_back(kept_[places_[i]]->finish(aggregates_[i], groups.ids));
    }
    return make_batch(schema, groups.ids.size(), std::move(columns));
  }

 private:
  /// Returns the aggregate's place among those of its sort.
  size_t assign_place(const Aggregate& aggregate) {
    if (aggregate.kind == AggregateKind::first) return place_in(first_columns_, aggregate.column);
    if (is_folded(aggregate.kind)) return folded_.add(aggregate, input_type(aggregate));
    const bool is_count = aggregate.kind == AggregateKind::count_distinct;
    const size_t place = place_in(kept_columns_, std::pair(aggregate.column, is_count));
    if (place == kept_.size())
      kept_.push_back(is_count ? make_distinct_counts(input_type(aggregate), keys_.empty())
                               : make_value_lists(input_type(aggregate)));
    return place;
  }

  /// Returns the weight of the pieces.
  uint64_t read_pieces(const Stream& input, size_t first, size_t count, uint64_t enough) {
    std::vector<Wave> parts(count);
    auto is_heavy = [](const Wave& part) { return part.weight > work_sizes().piece_keys; };
    parallel_for(context_, count, [&](size_t i) {
      input.produce(first + i, [&](const BatchPtr& batch) {
        pack(*batch, parts[i]);
        return !is_heavy(parts[i]);
      });
    });

    const size_t waves = divide_up(input.pieces - first, count);
    uint64_t weight = 0;
    Wave wave;
    wave.parcels.reserve(count);
    for (size_t i = 0; i < count; ++i) {
      weight += parts[i].weight;
      if (!is_heavy(parts[i])) {
        wave.append(std::move(parts[i]));
        continue;
      }
      // A task can't wait for a wave to be added, so a piece that is too heavy to hold runs again on this thread.
      parts[i] = {};
      input.produce(first + i, [&](const BatchPtr& batch) {
        pack(*batch, wave);
        if (wave.weight >= work_sizes().wave_keys) add_wave(std::exchange(wave, {}), waves);
        return group_count_ < enough;
      });
      if (group_count_ >= enough) return weight;
    }
    add_wave(std::move(wave), waves);
    return weight;
  }

  void pack(const arrow::RecordBatch& batch, Wave& wave) const {
    if (batch.num_rows() == 0) return;
    PartitionedKeys& parcel = wave.parcels.emplace_back(layout_, columns_at(batch, keys_), batch.num_rows());
    wave.cargo.push_back(pack_cargo(batch, parcel));
    if (parcel.local && kept_.empty()) parcel.local->slot_of_row = PoolVector<uint32_t>();
    wave.weight += kWeightOfParcel + (kept_.empty() ? parcel.size() : batch.num_rows());
  }

  AggregateInputs pack_cargo(const arrow::RecordBatch& batch, const PartitionedKeys& parcel) const {
    AggregateInputs cargo{.folded = folded_.pack(batch, parcel)};
    for (int column : first_columns_) cargo.firsts.push_back(parcel.by_entry(batch.column(column)));
    for (const auto& [column, is_count] : kept_columns_) cargo.kept.push_back(batch.column(column));
    return cargo;
  }

  void start(uint64_t expected_entries) {
    groups_.emplace(layout_, keys_.empty() ? 0 : expected_entries);
    folded_.start(groups_->partition_bits());
  }

  /// The first wave decides on the partitions, as one of so many.
  void add_wave(Wave wave, size_t waves) {
    if (wave.parcels.empty()) return;
    if (!groups_) start(entry_count(wave.parcels) * waves);
    groups_->add(wave.parcels, context_, [&](std::span<const PartitionedGroups::PartitionSlice> shares) {
      folded_.grow(shares[0].partition, groups_->size_of(shares[0].partition));
      for (size_t i = 0; i < shares.size(); ++i) {
        if (i + 1 < shares.size()) folded_.prefetch(wave.cargo[shares[i + 1].parcel].folded, shares[i + 1]);
        folded_.fold(wave.cargo[shares[i].parcel].folded, shares[i]);
      }
    });
    auto find_new = [&](size_t i) {
      wave.cargo[i].folded = {};  // Freeing it here spares the calling thread that work.
      return new_groups_of(wave.parcels[i], std::exchange(wave.cargo[i].firsts, {}));
    };
    for (NewGroups& groups : map_ordered(context_, wave.parcels.size(), find_new)) {
      if (groups.ids.empty()) continue;
      charge_.add(groups.bytes);
      group_count_ += groups.ids.size();
      found_.push_back(std::move(groups));
    }
    for (size_t place = 0; place < kept_.size(); ++place) {
      auto batch = [&](size_t i) { return grouped_values(wave.parcels[i], wave.cargo[i].kept[place]); };
      kept_[place]->add(wave.parcels.size(), batch, charge_, context_);
    }
  }

  const ArrowSchemaPtr input_;
  const std::vector<int> keys_;
  const KeyLayout layout_;
  const std::vector<Aggregate> aggregates_;
  std::vector<size_t> places_;
  MemoryCharge& charge_;
  CallContext& context_;

  std::vector<int> first_columns_;
  StateAggregates folded_;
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
                      MemoryCharge& charge, CallContext& context) {
  std::vector<Aggregate> columns;
  std::ranges::transform(keys, std::back_inserter(columns), first_of);
  columns.insert(columns.end(), aggregates.begin(), aggregates.end());

  auto aggregation = std::make_shared<Aggregation>(input.schema, keys, columns, charge, context);
  arrow::FieldVector fields;
  for (const Aggregate& column : columns)
    fields.push_back(arrow::field("", aggregate_type(column, aggregation->input_type(column))));
  aggregation->read(input, kNoLimit);
  if (keys.empty() && aggregation->pieces() == 0) aggregation->add_empty_group();
  return results_of(aggregation, arrow::schema(fields));
}

Stream distinct_rows(const Stream& input, std::span<const int> keys, MemoryCharge& charge, CallContext& context,
                     uint64_t enough) {
  std::vector<Aggregate> columns;
  for (int column = 0; column < input.schema->num_fields(); ++column) columns.push_back(first_of(column));
  auto aggregation = std::make_shared<Aggregation>(input.schema, keys, columns, charge, context);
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
