#include "query/operators/window.h"

#include <arrow/array.h>
#include <arrow/buffer.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <array>

#include "base/assert.h"
#include "base/error.h"
#include "base/parallel.h"
#include "data/array_writer.h"
#include "data/concatenate.h"
#include "data/row_order.h"
#include "data/take_rows.h"
#include "query/operators/aggregate/grouping.h"

namespace quorvane {
namespace {

using enum Ranking;
using enum Navigation;

/// Every aggregate with states is a window function too.
constexpr std::pair<std::string_view, WindowFunction> kWindowFunctions[] = {{"ROW_NUMBER", row_number},
                                                                            {"RANK", rank},
                                                                            {"DENSE_RANK", dense_rank},
                                                                            {"NTILE", ntile},
                                                                            {"PERCENT_RANK", percent_rank},
                                                                            {"CUME_DIST", cume_dist},
                                                                            {"LAG", lag},
                                                                            {"LEAD", lead},
                                                                            {"FIRST_VALUE", first_value},
                                                                            {"LAST_VALUE", last_value},
                                                                            {"NTH_VALUE", nth_value}};

constexpr size_t kRowsPerTask = 16384;

Aggregate aggregate_of(AggregateKind kind, bool has_argument) {
  return {kind == AggregateKind::count && !has_argument ? AggregateKind::count_rows : kind};
}

/// A row's position in its partition. Places count from 0.
struct Position {
  uint64_t place;
  uint64_t size;
  uint64_t first_peer;
  uint64_t end_of_peers;
  uint64_t peer_groups;  // Including the row's own.
  const uint32_t* rows;  // The partition's row at each place.

  uint32_t row() const { return rows[place]; }
};

/// The rows of a batch, sorted by the partition and order keys of one window.
class Window {
 public:
  Window(const BatchPtr& batch, const WindowCall& call, CallContext& context) : batch_(batch), context_(context) {
    order_ =
        call.partition_by.empty() ? order_rows(*batch, call.order_by, kNoLimit, context) : order_in_partitions(call);
    partitioned_ = !call.partition_by.empty();
    while (cuts_.back() < size()) cuts_.push_back(end_of_partition(std::min(cuts_.back() + kRowsPerTask, size()) - 1));
  }

  ArrayPtr compute(const WindowCall& call) const {
    return std::visit([&](auto function) { return compute(function, call); }, call.function);
  }

 private:
  size_t size() const { return batch_->num_rows(); }

  RowOrder order_in_partitions(const WindowCall& call) const {
    const GroupAssignment groups = number_groups(batch_, call.partition_by, context_);
    ArrayPtr numbers = make_array(arrow::uint32(), size(), arrow::Buffer::Wrap(groups.group_of_row));
    std::vector<SortKey> keys = call.order_by;
    keys.insert(keys.begin(), SortKey{batch_->num_columns()});
    return order_rows(*take(batch_->AddColumn(batch_->num_columns(), "", numbers)), keys, kNoLimit, context_);
  }

  size_t end_of_partition(size_t place) const {
    if (!partitioned_) return size();
    static_assert(Tie::none == Tie{0});
    const void* next = std::memchr(order_.ties.data() + place + 1, 0, size() - place - 1);
    return next ? static_cast<const Tie*>(next) - order_.ties.data() : size();
  }

  /// Calls task(number, begin, end) in parallel, for ranges of whole partitions.
  void in_tasks(FunctionRef<void(size_t, size_t, size_t)> task) const {
    parallel_for_rows(context_, size(), cuts_.size() - 1, [&](size_t i) { task(i, cuts_[i], cuts_[i + 1]); });
  }

  /// Writes value(position) for every row.
  template <class T, class Value>
  void write_each(T* out, Value value) const {
    in_tasks([&](size_t, size_t begin, size_t end) {
      while (begin < end) {
        const Tie* ties = &order_.ties[begin];
        Position at{0, end_of_partition(begin) - begin, 0, 0, 0, &order_.rows[begin]};
        for (; at.place < at.size; ++at.place) {
          if (at.place % kMorselRows == kMorselRows - 1) context_.check_cancelled();
          if (at.place == at.end_of_peers) {
            at.first_peer = at.place;
            ++at.peer_groups;
            do ++at.end_of_peers;
            while (at.end_of_peers < at.size && ties[at.end_of_peers] == Tie::all_keys);
          }
          out[at.row()] = value(at);
        }
        begin += at.size;
      }
    });
  }

  template <class T, class Value>
  ArrayPtr column_of(Value value) const {
    FixedWriter<T> column(arrow::CTypeTraits<T>::type_singleton(), size());
    write_each(column.data(), value);
    return column.finish();
  }

  ArrayPtr compute(Ranking function, const WindowCall& call) const {
    switch (function) {
      case row_number:
        return column_of<int64_t>([](const Position& at) { return at.place + 1; });
      case rank:
        return column_of<int64_t>([](const Position& at) { return at.first_peer + 1; });
      case dense_rank:
        return column_of<int64_t>([](const Position& at) { return at.peer_groups; });
      case ntile:
        return column_of<int64_t>([buckets = __uint128_t{call.count}](const Position& at) {
          return std::min(buckets, at.place * buckets / at.size + 1);
        });
      case percent_rank:
        return column_of<double>([](const Position& at) { return at.first_peer / std::max(1.0, at.size - 1.0); });
      case cume_dist:
        return column_of<double>([](const Position& at) { return double(at.end_of_peers) / at.size; });
    }
    unreachable();
  }

  /// Returns the place whose value a row receives, or one outside the partition.
  static uint64_t source_place(Navigation function, const WindowCall& call, const Position& at) {
    const uint64_t frame = call.cumulative ? at.place + 1 : at.size;
    switch (function) {
      case lag:
        return call.count <= at.place ? at.place - call.count : at.size;
      case lead:
        return at.place + std::min(call.count, at.size);
      case first_value:
        return 0;
      case last_value:
        return frame - 1;
      case nth_value:
        return call.count >= 1 && call.count <= frame ? call.count - 1 : at.size;
    }
    unreachable();
  }

  ArrayPtr compute(Navigation function, const WindowCall& call) const {
    ArrayPtr values = batch_->column(*call.argument);
    if (call.fallback) {
      if (2 * size() >= kNoRow) throw Error{ErrorKind::unsupported, "Too many rows for LAG or LEAD with a default"};
      values = concatenate(values->type(), std::array{values, batch_->column(*call.fallback)}, context_);
    }
    PoolVector<uint32_t> sources(size());
    write_each(sources.data(), [&](const Position& at) -> uint32_t {
      const uint64_t place = source_place(function, call, at);
      if (place < at.size) return at.rows[place];
      return call.fallback ? size() + at.row() : kNoRow;
    });
    return take_rows(*values, sources, context_);
  }

  /// Returns the aggregate for each of the places [begin, end).
  ArrayPtr aggregate_places(const WindowCall& call, size_t begin, size_t end) const {
    std::vector<uint32_t> partition_ends;
    for (size_t place = begin; place < end; partition_ends.push_back(place - begin)) place = end_of_partition(place);
    ArrayPtr values;
    if (call.argument)
      values = take_rows(*batch_->column(*call.argument), std::span(&order_.rows[begin], end - begin), context_);
    const auto kind = std::get<AggregateKind>(call.function);
    const bool cumulative = call.cumulative || (kind == AggregateKind::sum && !call.order_by.empty());
    return aggregate_partitions(aggregate_of(kind, bool(values)), values, partition_ends, cumulative);
  }

  ArrayPtr compute(AggregateKind kind, const WindowCall& call) const {
    const TypePtr type = aggregate_type({kind}, call.argument ? batch_->column(*call.argument)->type() : nullptr);
    if (definition_of(kind).may_be_null || type->byte_width() != 8) return gather_aggregates(call, type);
    // Results of 64 bits that are never NULL can go straight to their rows.
    FixedWriter<uint64_t> column(type, size());
    in_tasks([&](size_t, size_t begin, size_t end) {
      const ArrayPtr part = aggregate_places(call, begin, end);
      const uint64_t* values = part->data()->GetValues<uint64_t>(1);
      for (size_t place = begin; place < end; ++place) column[order_.rows[place]] = values[place - begin];
    });
    return column.finish();
  }

  ArrayPtr gather_aggregates(const WindowCall& call, const TypePtr& type) const {
    std::vector<ArrayPtr> parts(cuts_.size() - 1);
    PoolVector<uint32_t> place_of_row(size());
    in_tasks([&](size_t task, size_t begin, size_t end) {
      parts[task] = aggregate_places(call, begin, end);
      for (size_t place = begin; place < end; ++place) place_of_row[order_.rows[place]] = place;
    });
    return take_rows(*concatenate(type, parts, context_), place_of_row, context_);
  }

  const BatchPtr& batch_;
  CallContext& context_;
  RowOrder order_;
  bool partitioned_;
  std::vector<size_t> cuts_{0};
};

}  // namespace

WindowCall window_call_named(std::string_view name) {
  for (const auto& [known, function] : kWindowFunctions)
    if (equals_ignoring_case(known, name)) return {.function = function};
  if (equals_ignoring_case("RUNNING_SUM", name)) return {.function = AggregateKind::sum, .cumulative = true};
  const AggregateDefinition* aggregate = find_aggregate_definition(name);
  if (aggregate && aggregate->make_states) return {.function = aggregate->kind};
  throw Error{ErrorKind::invalid_input, "Unsupported window function: ", name};
}

TypePtr window_result_type(WindowFunction function, std::string_view name, const TypePtr& argument) {
  if (const auto* ranking = std::get_if<Ranking>(&function))
    return *ranking == percent_rank || *ranking == cume_dist ? arrow::float64() : arrow::int64();
  if (!argument && function != WindowFunction(AggregateKind::count))
    throw Error{ErrorKind::invalid_input, ascii_upper(name), " requires a column as its argument"};
  const auto* kind = std::get_if<AggregateKind>(&function);
  return kind ? aggregate_type({*kind}, argument) : argument;
}

std::vector<ArrayPtr> compute_windows(const BatchPtr& batch, std::span<const WindowCall> calls, CallContext& context) {
  std::vector<ArrayPtr> columns(calls.size());
  for (size_t first = 0; first < calls.size(); ++first) {
    if (columns[first]) continue;
    const Window window(batch, calls[first], context);
    for (size_t i = first; i < calls.size(); ++i)
      if (calls[i].partition_by == calls[first].partition_by && calls[i].order_by == calls[first].order_by)
        columns[i] = window.compute(calls[i]);
  }
  return columns;
}

}  // namespace quorvane
