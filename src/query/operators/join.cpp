#include "query/operators/join.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <atomic>
#include <numeric>

#include "base/assert.h"
#include "base/bits.h"
#include "base/error.h"
#include "base/numbers.h"
#include "base/parallel.h"
#include "base/platform.h"
#include "data/array_writer.h"
#include "data/text_column.h"
#include "query/operators/aggregate/grouping.h"
#include "query/operators/cardinality.h"
#include "query/operators/collect.h"
#include "query/operators/join_memory.h"
#include "query/operators/key_index.h"
#include "query/operators/work_sizes.h"

namespace quorvane {
namespace {

/// Sorting and encoding the build side pay if each of its rows is looked up about this often.
constexpr double kProbesPerPreparedRow = 4;

/// Limits a block of wide pairs, which exists before anybody can charge it to the budget.
constexpr uint64_t kMostBlockBytes = 16 << 20;

/// A block of row pairs: a row of a probe batch, and a build row or kNoRow.
struct Pairs {
  PoolVector<uint32_t> probe;
  PoolVector<uint32_t> build;

  size_t size() const { return probe.size(); }
  void resize(size_t size) {
    probe.resize(size);
    build.resize(size);
  }
};

QUORVANE_HOT_LOOP size_t count_found(std::span<const uint32_t> matches) {
  uint32_t found = 0;
  for (uint32_t row : matches) found += row != kNoRow;
  return found;
}

/// Returns the most bytes that copying one cell of the column takes.
uint64_t widest_cell(const arrow::Array& column) {
  if (column.type_id() == arrow::Type::FIXED_SIZE_LIST)
    return array_bytes(column) / std::max<int64_t>(column.length(), 1);
  int64_t widest = sizeof(int64_t);
  if (!arrow::is_base_binary_like(column.type_id())) return widest;
  const TextColumn texts(column);
  for (int64_t row = 0; row < texts.size(); ++row)
    widest = std::max(widest, texts.entry_start(row + 1) - texts.entry_start(row));
  return widest;
}

uint64_t widest_row(const arrow::RecordBatch& rows, const JoinColumns& columns) {
  uint64_t bytes = 0;
  for (const std::vector<int>* list : {&columns.tested, &columns.output})
    for (int column : *list) bytes += widest_cell(*rows.column(column));
  return bytes;
}

/// Gives the text columns with few distinct values a dictionary, so that the join copies codes, and the grouping and
/// the functions after it work once for each value.
BatchPtr with_dictionaries(const BatchPtr& rows, std::span<const int> output, CallContext& context) {
  constexpr int64_t kSmallDictionary = 256;
  std::vector<ArrayPtr> columns = rows->columns();
  for (const int& column : output) {
    if (!arrow::is_string(columns[column]->type_id()) ||
        estimate_distinct(columns[column], context) > std::max(kSmallDictionary, rows->num_rows() / 4))
      continue;
    const GroupAssignment values = number_groups(rows, {&column, 1}, context);
    columns[column] = refer_to_rows(take_rows(*columns[column], values.first_rows), values.group_of_row);
  }
  return make_batch(rows->schema(), rows->num_rows(), std::move(columns));
}

/// Reorders the columns that are still to be read. The others stay as they are.
BatchPtr with_rows_in_order(const arrow::RecordBatch& rows, const JoinColumns& read, std::span<const uint32_t> order,
                            CallContext& context) {
  std::vector<ArrayPtr> columns = rows.columns();
  for (int column = 0; column < rows.num_columns(); ++column)
    if (std::ranges::count(read.tested, column) > 0 || std::ranges::count(read.output, column) > 0)
      columns[column] = take_rows(*columns[column], order, context);
  return make_batch(rows.schema(), rows.num_rows(), std::move(columns));
}

/// Holds the build side and its index. Any number of workers may probe at once.
class HashJoin {
 public:
  HashJoin(Join join, CallContext& context)
      : join_(std::move(join)),
        index_(join_.build_rows, join_.build.keys, context),
        matched_(join_.kind == JoinKind::full ? join_.build_rows->num_rows() : 0),
        output_schema_(schema_of(&JoinColumns::output)),
        tested_schema_(schema_of(&JoinColumns::tested)),
        context_(context) {
    BatchPtr& rows = join_.build_rows;
    if (join_.expected_probe_rows > kProbesPerPreparedRow * rows->num_rows() + kMorselRows / 8) {
      rows = with_dictionaries(rows, join_.build.output, context);
      if (const auto order = join_.kind == JoinKind::full ? std::nullopt : index_.take_order_of_keys())
        rows = with_rows_in_order(*rows, join_.build, *order, context);
    }
    build_row_bytes_ = widest_row(*rows, join_.build);
  }

  const ArrowSchemaPtr& schema() const { return output_schema_; }
  const Stream& probe_rows() const { return join_.probe_rows; }
  bool has_unique_keys() const { return index_.is_unique(); }

  /// Emits the result for one batch, and returns whether more is wanted.
  bool probe(const arrow::RecordBatch& batch, Emit emit) {
    PoolVector<uint32_t> matches = index_.first_matches(batch, join_.probe.keys);
    const size_t block = block_pairs(batch);
    if (join_.kind == JoinKind::semi || join_.kind == JoinKind::anti)
      return emit_by_existence(batch, matches, block, emit);
    if (matches.size() <= block && is_one_to_one(matches))
      return emit(gather(batch, nullptr, matches, &JoinColumns::output, output_schema_));
    Cursor cursor;
    while (cursor.row < matches.size()) {
      context_.check_cancelled();
      Pairs pairs = next_pairs(matches, block, cursor);
      if (join_.condition) keep_passing(batch, pairs);
      if (join_.kind == JoinKind::full) mark_matched(pairs);
      if (join_.kind != JoinKind::inner) pairs = emit_outer_rows(pairs, cursor);
      if (pairs.size() > 0 && !emit(gather(batch, &pairs.probe, pairs.build, &JoinColumns::output, output_schema_)))
        return false;
    }
    return true;
  }

  /// Returns the build rows that no probe row has matched, padded with NULLs.
  BatchPtr unmatched_build_rows() const {
    Pairs pairs;
    for (size_t row = 0; row < matched_.size(); ++row)
      if (!matched_[row]) pairs.build.push_back(row);
    pairs.probe.assign(pairs.build.size(), kNoRow);
    const BatchPtr no_rows = take(arrow::RecordBatch::MakeEmpty(join_.probe_rows.schema));
    return gather(*no_rows, &pairs.probe, pairs.build, &JoinColumns::output, output_schema_);
  }

 private:
  using ColumnList = std::vector<int> JoinColumns::*;

  struct Cursor {
    uint32_t row = 0;              // The first probe row whose pairs haven't all been made.
    uint32_t first_unmatched = 0;  // The first probe row that has neither matched nor been emitted as unmatched.
  };

  /// Returns whether each probe row gives exactly one output row, as when a foreign key meets its primary key.
  bool is_one_to_one(std::span<const uint32_t> matches) const {
    if (!index_.is_unique() || join_.condition || matches.empty()) return false;
    return join_.kind == JoinKind::left || (join_.kind == JoinKind::inner && count_found(matches) == matches.size());
  }

  ArrowSchemaPtr schema_of(ColumnList list) const {
    arrow::FieldVector fields;
    for (int column : join_.probe.*list) fields.push_back(join_.probe_rows.schema->field(column)->WithNullable(true));
    for (int column : join_.build.*list)
      fields.push_back(join_.build_rows->schema()->field(column)->WithNullable(true));
    return arrow::schema(std::move(fields));
  }

  size_t block_pairs(const arrow::RecordBatch& batch) const {
    // Probe rows that aren't repeated take no more room than they do already.
    const uint64_t pair_bytes = build_row_bytes_ + (index_.is_unique() ? 0 : widest_row(batch, join_.probe));
    return std::clamp<size_t>(kMostBlockBytes / (pair_bytes + 1), 1, work_sizes().block_pairs);
  }

  /// Makes the next block of pairs with equal keys. `matches` has each probe row's next build row.
  Pairs next_pairs(std::span<uint32_t> matches, size_t block, Cursor& cursor) const {
    const size_t room = index_.is_unique() ? std::min(block, matches.size() - cursor.row) : block;
    Pairs pairs;
    pairs.resize(room);
    size_t count = 0, row = cursor.row;
    if (index_.is_unique()) {
      for (const size_t end = row + room; row < end; ++row) {
        pairs.probe[count] = row;
        pairs.build[count] = matches[row];
        count += matches[row] != kNoRow;
      }
    } else {
      while (row < matches.size() && count < room) {
        count = append_pairs(row, matches[row], pairs, count, room);
        row += matches[row] == kNoRow;
      }
    }
    cursor.row = row;
    pairs.resize(count);
    return pairs;
  }

  /// Pairs a probe row with its matches from `next` on, at the positions from `count` up to `end`. Advances `next`, and
  /// returns the new count.
  size_t append_pairs(uint32_t row, uint32_t& next, Pairs& pairs, size_t count, size_t end) const {
    uint32_t match = next;
    for (; match != kNoRow && count < end; match = index_.next_match(match), ++count) {
      pairs.probe[count] = row;
      pairs.build[count] = match;
    }
    next = match;
    return count;
  }

  void keep_passing(const arrow::RecordBatch& batch, Pairs& pairs) const {
    if (pairs.size() == 0) return;
    PoolVector<uint64_t> bits(words_for_bits(pairs.size()), 0);
    join_.condition(gather(batch, &pairs.probe, pairs.build, &JoinColumns::tested, tested_schema_), bits.data());
    size_t count = 0;
    for_each_set_bit(bits.data(), pairs.size(), [&](size_t i) {
      pairs.probe[count] = pairs.probe[i];
      pairs.build[count++] = pairs.build[i];
    });
    pairs.resize(count);
  }

  /// Emits the probe rows that have a match in a semi join, and those that have none in an anti join.
  bool emit_by_existence(const arrow::RecordBatch& batch, PoolVector<uint32_t>& matches, size_t block,
                         Emit emit) const {
    if (join_.condition) matches = passing_matches(batch, matches, block);
    PoolVector<uint32_t> rows = rows_with(matches, join_.kind == JoinKind::semi);
    return rows.empty() || emit(gather(batch, &rows, {}, &JoinColumns::output, output_schema_));
  }

  static PoolVector<uint32_t> rows_with(std::span<const uint32_t> matches, bool has_match) {
    PoolVector<uint32_t> rows(matches.size());
    size_t count = 0;
    for (size_t row = 0; row < matches.size(); ++row) {
      rows[count] = row;
      count += (matches[row] != kNoRow) == has_match;
    }
    rows.resize(count);
    return rows;
  }

  /// Returns for each probe row some match that passes the condition, or kNoRow. One is enough, so each round tests
  /// only a few more matches of the rows that are still undecided.
  PoolVector<uint32_t> passing_matches(const arrow::RecordBatch& batch, std::span<uint32_t> next, size_t block) const {
    PoolVector<uint32_t> passing(next.size(), kNoRow), undecided = rows_with(next, true);
    for (size_t tries = 1; !undecided.empty(); tries = std::min(2 * tries, block)) {
      context_.check_cancelled();
      const auto first = undecided.end() - std::min(undecided.size(), block / tries);
      Pairs pairs;
      pairs.resize((undecided.end() - first) * tries);
      size_t count = 0;
      for (uint32_t row : std::span(first, undecided.end()))
        count = append_pairs(row, next[row], pairs, count, count + tries);
      pairs.resize(count);
      keep_passing(batch, pairs);
      for (size_t i = 0; i < pairs.size(); ++i) passing[pairs.probe[i]] = pairs.build[i];
      auto is_decided = [&](uint32_t row) { return passing[row] != kNoRow || next[row] == kNoRow; };
      undecided.erase(std::remove_if(first, undecided.end(), is_decided), undecided.end());
    }
    return passing;
  }

  void mark_matched(const Pairs& pairs) {
    for (uint32_t row : pairs.build)
      if (!matched_[row].load(std::memory_order_relaxed)) matched_[row].store(true, std::memory_order_relaxed);
  }

  /// Turns matches into the output of an outer join, which also has the unmatched probe rows, padded with NULL.
  static Pairs emit_outer_rows(const Pairs& matches, Cursor& cursor) {
    Pairs output;
    output.resize(matches.size() + cursor.row - std::min(cursor.row, cursor.first_unmatched));
    size_t count = 0;
    auto emit = [&](uint32_t probe_row, uint32_t build_row) {
      output.probe[count] = probe_row;
      output.build[count++] = build_row;
    };
    uint32_t first_unmatched = cursor.first_unmatched;
    auto emit_unmatched_before = [&](uint32_t row) {
      for (; first_unmatched < row; ++first_unmatched) emit(first_unmatched, kNoRow);
    };
    for (size_t i = 0; i < matches.size(); ++i) {
      emit_unmatched_before(matches.probe[i]);
      emit(matches.probe[i], matches.build[i]);
      first_unmatched = matches.probe[i] + 1;
    }
    emit_unmatched_before(cursor.row);
    cursor.first_unmatched = first_unmatched;
    output.resize(count);
    return output;
  }

  /// A null `probe_rows` stands for all rows of the batch.
  BatchPtr gather(const arrow::RecordBatch& batch, const PoolVector<uint32_t>* probe_rows,
                  std::span<const uint32_t> build_rows, ColumnList list, const ArrowSchemaPtr& schema) const {
    std::vector<ArrayPtr> columns;
    for (int column : join_.probe.*list)
      columns.push_back(probe_rows ? take_rows(*batch.column(column), *probe_rows) : batch.column(column));
    for (int column : join_.build.*list) columns.push_back(take_rows(*join_.build_rows->column(column), build_rows));
    return make_batch(schema, probe_rows ? probe_rows->size() : batch.num_rows(), std::move(columns));
  }

  Join join_;
  KeyIndex index_;
  std::vector<std::atomic<bool>> matched_;
  const ArrowSchemaPtr output_schema_;
  const ArrowSchemaPtr tested_schema_;
  uint64_t build_row_bytes_ = 0;
  CallContext& context_;
};

/// Cuts a short probe side so that a morsel makes a few blocks of pairs when each row meets `partners` others.
/// Otherwise one worker would be left with all the work.
void spread_over_workers(Stream& rows, uint64_t partners, CallContext& context) {
  if (rows.morsels >= work_sizes().first_round_morsels || !read_ahead(rows, 0, context).is_exact) return;
  const BatchPtr batch = collect(rows, context);
  const uint64_t morsel_rows = divide_up(4 * work_sizes().block_pairs, std::max<uint64_t>(partners, 4));
  rows = {rows.schema, divide_up(batch->num_rows(), morsel_rows),
          [=](size_t morsel, Emit emit) { emit(batch->Slice(morsel * morsel_rows, morsel_rows)); }};
}

/// Returns the sum of `count` over all batches of the stream.
uint64_t sum_over_batches(const Stream& rows, FunctionRef<uint64_t(const arrow::RecordBatch&)> count,
                          CallContext& context) {
  const auto sums = map_ordered(context, rows.morsels, [&](size_t morsel) {
    uint64_t sum = 0;
    rows.produce(morsel, [&](const BatchPtr& batch) {
      sum = saturating_add(sum, count(*batch));
      return true;
    });
    return sum;
  });
  return std::accumulate(sums.begin(), sums.end(), uint64_t{0}, saturating_add);
}

}  // namespace

JoinOutput join_rows(Join join, JoinMemory& memory, CallContext& context) {
  QV_ASSERT(join.kind != JoinKind::right);
  const bool is_full = join.kind == JoinKind::full;
  if (join.probe.keys.empty()) spread_over_workers(join.probe_rows, join.build_rows->num_rows(), context);
  auto hash_join = std::make_shared<HashJoin>(std::move(join), context);
  Stream joined{hash_join->schema(), hash_join->probe_rows().morsels, [hash_join](size_t morsel, Emit emit) {
                  auto probe = [&](const BatchPtr& batch) { return hash_join->probe(*batch, emit); };
                  hash_join->probe_rows().produce(morsel, probe);
                }};
  if (is_full) {
    // The unmatched build rows are known only after the whole probe side has run.
    std::vector<BatchPtr> batches = collect_batches(memory.charging(joined), context);
    const Stream unmatched = stream_of(hash_join->unmatched_build_rows());
    std::ranges::move(collect_batches(unmatched, context), std::back_inserter(batches));
    joined = stream_of(joined.schema, std::move(batches));
  }
  return {std::move(joined), hash_join->has_unique_keys()};
}

int64_t count_join_rows(const Join& join, CallContext& context) {
  QV_ASSERT(!join.condition && (join.kind == JoinKind::inner || join.kind == JoinKind::left));
  const uint64_t if_unmatched = join.kind == JoinKind::left;
  KeyIndex index(join.build_rows, join.build.keys, context);
  index.take_order_of_keys();  // It only matters whether there is a row, not which.
  const PoolVector<uint32_t> sizes = index.is_unique() ? PoolVector<uint32_t>() : index.match_counts();

  auto count = [&](const arrow::RecordBatch& batch) -> uint64_t {
    if (join.probe.keys.empty())
      return batch.num_rows() * std::max<uint64_t>(join.build_rows->num_rows(), if_unmatched);
    if (index.is_unique() && if_unmatched) return batch.num_rows();
    const PoolVector<uint32_t> matches = index.first_matches(batch, join.probe.keys);
    if (index.is_unique()) return count_found(matches);
    uint64_t rows = 0;
    for (uint32_t match : matches) rows += match == kNoRow ? if_unmatched : sizes[match];
    return rows;
  };
  return std::min<uint64_t>(sum_over_batches(join.probe_rows, count, context), INT64_MAX);
}

}  // namespace quorvane
