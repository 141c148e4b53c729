#include "query/operators/join.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <atomic>
#include <mutex>
#include <ranges>

#include "base/bits.h"
#include "base/error.h"
#include "base/numbers.h"
#include "base/parallel.h"
#include "base/platform.h"
#include "data/array_writer.h"
#include "query/operators/collect.h"
#include "query/operators/columns.h"
#include "query/operators/key_index.h"
#include "query/operators/work_sizes.h"

namespace quorvane {
namespace {

constexpr uint64_t kBytesPerPair = 8;

/// Sorting the build side by its keys pays if each of its rows is looked up about this often.
constexpr uint64_t kProbesPerSortedRow = 4;

/// Only a join that multiplies rows produces more in one morsel.
constexpr uint64_t kMostRowsReadAhead = 8 * kMorselRows;

/// Buffers the start of a stream, round by round, to learn its size.
class ReadAhead {
 public:
  explicit ReadAhead(Stream stream) : source_(std::move(stream)) {}

  uint64_t rows() const { return rows_; }
  size_t morsels() const { return source_.morsels; }
  bool is_done() const { return morsels_read_ == source_.morsels; }

  /// Reads the next round, unless one of its morsels is too large to hold. Returns whether it did.
  bool read_round(CallContext& context) {
    std::vector<std::vector<BatchPtr>> morsels(
        std::min(work_sizes().first_round_morsels, source_.morsels - morsels_read_));
    std::atomic<bool> is_too_large = false;
    parallel_for(context, morsels.size(), [&](size_t i) {
      uint64_t rows = 0;
      source_.produce(morsels_read_ + i, [&](const BatchPtr& batch) {
        morsels[i].push_back(batch);
        if ((rows += batch->num_rows()) > kMostRowsReadAhead) is_too_large = true;
        return rows <= kMostRowsReadAhead;
      });
    });
    if (is_too_large) return false;
    for (const BatchPtr& batch : morsels | std::views::join) {
      rows_ += batch->num_rows();
      batches_.push_back(batch);
    }
    morsels_read_ += morsels.size();
    return true;
  }

  /// Returns the whole stream again. Each buffered batch is a morsel.
  Stream to_stream() && {
    const size_t morsels = batches_.size() + source_.morsels - morsels_read_;
    auto self = std::make_shared<const ReadAhead>(std::move(*this));
    return {self->source_.schema, morsels, [self](size_t morsel, Emit emit) {
              if (morsel < self->batches_.size())
                emit(self->batches_[morsel]);
              else
                self->source_.produce(morsel - self->batches_.size() + self->morsels_read_, emit);
            }};
  }

 private:
  Stream source_;
  size_t morsels_read_ = 0;
  std::vector<BatchPtr> batches_;
  uint64_t rows_ = 0;
};

/// Returns whether the right side has more than twice the rows of the left. It always reads the side that is behind, so
/// it buffers little more of the larger side than the comparison needs. A side that can't be buffered counts as larger.
bool right_is_much_larger(ReadAhead& left, ReadAhead& right, CallContext& context) {
  while (true) {
    const bool is_larger = right.rows() > 2 * left.rows();
    ReadAhead& behind = is_larger ? left : right;
    if (behind.is_done()) return is_larger;
    if (!behind.read_round(context)) return !is_larger;
  }
}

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

QUORVANE_HOT_LOOP bool all_found(std::span<const uint32_t> matches) {
  uint32_t highest = 0;
  for (uint32_t row : matches) highest = std::max(highest, row);
  return highest != kNoRow;
}

/// Holds the build side and its index. Any number of workers may probe at once.
class HashJoin {
 public:
  HashJoin(Join join, bool probes_right, BatchPtr build_rows, CallContext& context)
      : kind_(join.kind),
        probes_right_(probes_right),
        probe_side_(std::move(probes_right ? join.right : join.left)),
        build_side_(std::move(probes_right ? join.left : join.right)),
        condition_(std::move(join.condition)),
        build_rows_(std::move(build_rows)),
        index_(build_rows_, build_side_.keys, context),
        matched_(kind_ == JoinKind::full ? build_rows_->num_rows() : 0),
        output_schema_(schema_of(&JoinSide::output)),
        tested_schema_(schema_of(&JoinSide::tested)),
        context_(context) {
    if (kind_ == JoinKind::full ||
        probe_side_.rows.morsels * kMorselRows < kProbesPerSortedRow * build_rows_->num_rows())
      return;
    if (const auto order = index_.take_order_of_keys()) build_rows_ = take_rows(*build_rows_, *order, context);
  }

  const ArrowSchemaPtr& schema() const { return output_schema_; }

  /// Emits the result for one batch, and returns whether more is wanted.
  bool probe(const arrow::RecordBatch& batch, Emit emit) {
    PoolVector<uint32_t> matches = index_.first_matches(batch, probe_side_.keys);
    if (is_one_to_one(matches)) return emit(gather(batch, nullptr, matches, &JoinSide::output, output_schema_));
    Cursor cursor;
    while (cursor.row < matches.size()) {
      context_.check_cancelled();
      Pairs pairs = next_pairs(matches, cursor);
      if (condition_ && pairs.size() > 0) keep_passing(batch, pairs);
      if (kind_ == JoinKind::full) mark_matched(pairs);
      if (kind_ != JoinKind::inner) pairs = emit_outer_rows(pairs, cursor);
      if (pairs.size() > 0 && !emit(gather(batch, &pairs.probe, pairs.build, &JoinSide::output, output_schema_)))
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
    const BatchPtr no_rows = take(arrow::RecordBatch::MakeEmpty(probe_side_.rows.schema));
    return gather(*no_rows, &pairs.probe, pairs.build, &JoinSide::output, output_schema_);
  }

 private:
  using ColumnList = std::vector<int> JoinSide::*;

  struct Cursor {
    uint32_t row = 0;              // The first probe row whose pairs haven't all been made.
    uint32_t first_unmatched = 0;  // The first probe row that has neither matched nor been emitted as unmatched.
  };

  bool wants_only_existence() const { return kind_ == JoinKind::semi || kind_ == JoinKind::anti; }

  /// Returns whether each probe row gives exactly one output row, as when a foreign key meets its primary key.
  bool is_one_to_one(std::span<const uint32_t> matches) const {
    if (!index_.is_unique() || condition_ || matches.empty()) return false;
    return kind_ == JoinKind::left || kind_ == JoinKind::right || (kind_ == JoinKind::inner && all_found(matches));
  }

  ArrowSchemaPtr schema_of(ColumnList list) const {
    arrow::FieldVector fields;
    for (const JoinSide* side :
         {probes_right_ ? &build_side_ : &probe_side_, probes_right_ ? &probe_side_ : &build_side_})
      for (int column : side->*list) fields.push_back(side->rows.schema->field(column)->WithNullable(true));
    return arrow::schema(std::move(fields));
  }

  /// Makes the next block of pairs with equal keys. `matches` has each probe row's next build row.
  Pairs next_pairs(std::span<uint32_t> matches, Cursor& cursor) const {
    const bool takes_one = index_.is_unique() || (wants_only_existence() && !condition_);
    const size_t room = std::min(work_sizes().block_pairs, takes_one ? matches.size() - cursor.row : SIZE_MAX);
    Pairs pairs;
    pairs.resize(room);
    size_t count = 0, row = cursor.row;
    if (takes_one) {
      for (const size_t end = row + room; row < end; ++row) {
        pairs.probe[count] = row;
        pairs.build[count] = matches[row];
        count += matches[row] != kNoRow;
      }
    } else {
      while (row < matches.size() && count < room) {
        uint32_t partner = matches[row];
        for (; partner != kNoRow && count < room; partner = index_.next_match(partner), ++count) {
          pairs.probe[count] = row;
          pairs.build[count] = partner;
        }
        matches[row] = partner;
        row += partner == kNoRow;
      }
    }
    cursor.row = row;
    pairs.resize(count);
    return pairs;
  }

  void keep_passing(const arrow::RecordBatch& batch, Pairs& pairs) const {
    PoolVector<uint64_t> bits(words_for_bits(pairs.size()), 0);
    condition_(gather(batch, &pairs.probe, pairs.build, &JoinSide::tested, tested_schema_), bits.data());
    size_t count = 0;
    for_each_set_bit(bits.data(), pairs.size(), [&](size_t i) {
      pairs.probe[count] = pairs.probe[i];
      pairs.build[count++] = pairs.build[i];
    });
    pairs.resize(count);
  }

  void mark_matched(const Pairs& pairs) {
    for (uint32_t row : pairs.build)
      if (!matched_[row].load(std::memory_order_relaxed)) matched_[row].store(true, std::memory_order_relaxed);
  }

  /// Turns matches into join output. An outer join emits every match and pads unmatched probe rows with NULL, a semi
  /// join emits only a probe row's first match, and an anti join emits only unmatched probe rows.
  Pairs emit_outer_rows(const Pairs& matches, Cursor& cursor) const {
    Pairs output;
    output.resize(matches.size() + cursor.row - std::min(cursor.row, cursor.first_unmatched));
    size_t count = 0;
    auto emit = [&](uint32_t probe_row, uint32_t build_row) {
      output.probe[count] = probe_row;
      output.build[count++] = build_row;
    };
    uint32_t first_unmatched = cursor.first_unmatched;
    auto emit_unmatched_before = [&](uint32_t row) {
      if (kind_ == JoinKind::semi) return;
      for (; first_unmatched < row; ++first_unmatched) emit(first_unmatched, kNoRow);
    };
    const bool is_outer = !wants_only_existence();
    for (size_t i = 0; i < matches.size(); ++i) {
      const uint32_t probe_row = matches.probe[i];
      emit_unmatched_before(probe_row);
      const bool is_first_match = probe_row >= first_unmatched;
      if (is_outer || (kind_ == JoinKind::semi && is_first_match)) emit(probe_row, matches.build[i]);
      first_unmatched = probe_row + 1;
    }
    emit_unmatched_before(cursor.row);
    cursor.first_unmatched = std::max(first_unmatched, cursor.row);
    output.resize(count);
    return output;
  }

  /// A null `probe_rows` stands for all rows of the batch.
  BatchPtr gather(const arrow::RecordBatch& batch, const PoolVector<uint32_t>* probe_rows,
                  std::span<const uint32_t> build_rows, ColumnList list, const ArrowSchemaPtr& schema) const {
    std::vector<ArrayPtr> columns;
    for (int column : probe_side_.*list)
      columns.push_back(probe_rows ? take_rows(*batch.column(column), *probe_rows) : batch.column(column));
    for (int column : build_side_.*list) columns.push_back(take_rows(*build_rows_->column(column), build_rows));
    if (probes_right_) std::ranges::rotate(columns, columns.begin() + (probe_side_.*list).size());
    return make_batch(schema, build_rows.size(), std::move(columns));
  }

  const JoinKind kind_;
  const bool probes_right_;
  const JoinSide probe_side_;
  const JoinSide build_side_;
  const JoinCondition condition_;
  BatchPtr build_rows_;
  KeyIndex index_;
  std::vector<std::atomic<bool>> matched_;
  const ArrowSchemaPtr output_schema_;
  const ArrowSchemaPtr tested_schema_;
  CallContext& context_;
};

/// Cuts the rows so that a morsel makes a few blocks of pairs when each row meets `partners` others. Otherwise one
/// worker would be left with all the work.
Stream in_small_morsels(const Stream& rows, uint64_t partners, CallContext& context) {
  const BatchPtr batch = collect(rows, context);
  const uint64_t morsel_rows = divide_up(4 * work_sizes().block_pairs, std::max<uint64_t>(partners, 4));
  return {rows.schema, divide_up(batch->num_rows(), morsel_rows),
          [=](size_t morsel, Emit emit) { emit(batch->Slice(morsel * morsel_rows, morsel_rows)); }};
}

}  // namespace

Stream join_rows(Join join, CallContext& context) {
  const JoinKind kind = join.kind;
  const bool has_keys = !join.left.keys.empty();
  ReadAhead left(join.left.rows), right(join.right.rows);
  const bool may_swap = kind == JoinKind::inner && has_keys && !join.keeps_left_order;
  const bool probes_right = kind == JoinKind::right || (may_swap && right_is_much_larger(left, right, context));
  const BatchPtr build_rows = collect(std::move(probes_right ? left : right).to_stream(), context);
  ReadAhead& ahead = probes_right ? right : left;
  const bool is_short = !has_keys && ahead.morsels() < work_sizes().first_round_morsels && ahead.read_round(context);
  Stream probe_rows = std::move(ahead).to_stream();
  if (is_short) probe_rows = in_small_morsels(probe_rows, build_rows->num_rows(), context);

  auto hash_join = std::make_shared<HashJoin>(std::move(join), probes_right, build_rows, context);
  Stream joined{hash_join->schema(), probe_rows.morsels, [hash_join, probe_rows](size_t morsel, Emit emit) {
                  probe_rows.produce(morsel, [&](const BatchPtr& batch) { return hash_join->probe(*batch, emit); });
                }};
  if (kind != JoinKind::full) return joined;

  // The unmatched build rows are known only after the whole probe side has run.
  MemoryCharge charge(context.memory);
  std::vector<BatchPtr> batches = collect_batches(charge_pairs(joined, charge), context);
  const Stream unmatched_build_rows = stream_of(hash_join->unmatched_build_rows());
  std::ranges::move(collect_batches(unmatched_build_rows, context), std::back_inserter(batches));
  return stream_of(joined.schema, std::move(batches));
}

Stream charge_pairs(Stream pairs, MemoryCharge& charge) {
  auto mutex = std::make_shared<std::mutex>();
  return {pairs.schema, pairs.morsels, [pairs, mutex, &charge](size_t morsel, Emit emit) {
            pairs.produce(morsel, [&](const BatchPtr& batch) {
              {
                const std::lock_guard lock(*mutex);
                charge.add(batch->num_rows() * kBytesPerPair);
              }
              return emit(batch);
            });
          }};
}

}  // namespace quorvane
