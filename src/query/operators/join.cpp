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

/// Sorting the indexed rows by their keys pays if each is looked up about so often.
constexpr uint64_t kProbesPerSortedRow = 4;

/// Only a join that multiplies rows gives more in one piece.
constexpr uint64_t kMostRowsReadAhead = 8 * kMorselRows;

/// Reads a stream from its start, wave by wave, and keeps what it has read.
class ReadAhead {
 public:
  explicit ReadAhead(Stream stream) : source_(std::move(stream)) {}

  uint64_t rows() const { return rows_; }
  size_t pieces() const { return source_.pieces; }
  bool is_done() const { return pieces_read_ == source_.pieces; }

  /// Reads the next wave, unless one of its pieces is too large to hold. Tells whether it did.
  bool read_wave(CallContext& context) {
    std::vector<std::vector<BatchPtr>> pieces(std::min(work_sizes().first_wave_pieces, source_.pieces - pieces_read_));
    std::atomic<bool> is_too_large = false;
    parallel_for(context, pieces.size(), [&](size_t i) {
      uint64_t rows = 0;
      source_.produce(pieces_read_ + i, [&](const BatchPtr& batch) {
        pieces[i].push_back(batch);
        if ((rows += batch->num_rows()) > kMostRowsReadAhead) is_too_large = true;
        return rows <= kMostRowsReadAhead;
      });
    });
    if (is_too_large) return false;
    for (const BatchPtr& batch : pieces | std::views::join) {
      rows_ += batch->num_rows();
      batches_.push_back(batch);
    }
    pieces_read_ += pieces.size();
    return true;
  }

  /// Returns all rows of the stream; each batch that has been read is a piece.
  Stream to_stream() && {
    const size_t pieces = batches_.size() + source_.pieces - pieces_read_;
    auto self = std::make_shared<const ReadAhead>(std::move(*this));
    return {self->source_.schema, pieces, [self](size_t piece, Emit emit) {
              if (piece < self->batches_.size())
                emit(self->batches_[piece]);
              else
                self->source_.produce(piece - self->batches_.size() + self->pieces_read_, emit);
            }};
  }

 private:
  Stream source_;
  size_t pieces_read_ = 0;
  std::vector<BatchPtr> batches_;
  uint64_t rows_ = 0;
};

/// Tells whether the right side has more than twice the rows of the left. It reads the side that is behind until that
/// has ended, so of the larger side it holds little more than the comparison needs. A side that can't be held
/// counts as the larger.
bool right_is_much_larger(ReadAhead& left, ReadAhead& right, CallContext& context) {
  while (true) {
    const bool is_larger = right.rows() > 2 * left.rows();
    ReadAhead& behind = is_larger ? left : right;
    if (behind.is_done()) return is_larger;
    if (!behind.read_wave(context)) return !is_larger;
  }
}

/// Is a block of pairs: a row of a streamed batch, and an indexed row or kNoRow.
struct Pairs {
  PoolVector<uint32_t> streamed;
  PoolVector<uint32_t> indexed;

  size_t size() const { return streamed.size(); }
  void resize(size_t size) {
    streamed.resize(size);
    indexed.resize(size);
  }
};

QUORVANE_HOT_LOOP bool all_found(std::span<const uint32_t> matches) {
  uint32_t highest = 0;
  for (uint32_t row : matches) highest = std::max(highest, row);
  return highest != kNoRow;
}

/// Joins batches of one side with all rows of the other.
class HashJoin {
 public:
  HashJoin(Join join, bool streams_right, BatchPtr indexed, CallContext& context)
      : kind_(join.kind),
        streams_right_(streams_right),
        streamed_(std::move(streams_right ? join.right : join.left)),
        other_(std::move(streams_right ? join.left : join.right)),
        condition_(std::move(join.condition)),
        indexed_(std::move(indexed)),
        index_(indexed_, other_.keys, context),
        paired_(kind_ == JoinKind::full ? indexed_->num_rows() : 0),
        output_schema_(schema_of(&JoinSide::output)),
        tested_schema_(schema_of(&JoinSide::tested)),
        context_(context) {
    if (kind_ == JoinKind::full || streamed_.rows.pieces * kMorselRows < kProbesPerSortedRow * indexed_->num_rows())
      return;
    if (const auto order = index_.take_order_of_keys()) indexed_ = take_rows(*indexed_, *order, context);
  }

  const ArrowSchemaPtr& schema() const { return output_schema_; }

  /// Emits the result for one batch, and returns whether more is wanted.
  bool probe(const arrow::RecordBatch& batch, Emit emit) {
    PoolVector<uint32_t> matches = index_.first_matches(batch, streamed_.keys);
    if (is_one_to_one(matches)) return emit(gather(batch, nullptr, matches, &JoinSide::output, output_schema_));
    Cursor cursor;
    while (cursor.row < matches.size()) {
      context_.check_cancelled();
      Pairs pairs = next_pairs(matches, cursor);
      if (condition_ && pairs.size() > 0) keep_passing(batch, pairs);
      if (kind_ == JoinKind::full) mark_paired(pairs);
      if (kind_ != JoinKind::inner) pairs = settle(pairs, cursor);
      if (pairs.size() > 0 && !emit(gather(batch, &pairs.streamed, pairs.indexed, &JoinSide::output, output_schema_)))
        return false;
    }
    return true;
  }

  /// Returns the indexed rows that no batch has been paired with, beside NULLs.
  BatchPtr left_over() const {
    Pairs pairs;
    for (size_t row = 0; row < paired_.size(); ++row)
      if (!paired_[row]) pairs.indexed.push_back(row);
    pairs.streamed.assign(pairs.indexed.size(), kNoRow);
    const BatchPtr no_rows = take(arrow::RecordBatch::MakeEmpty(streamed_.rows.schema));
    return gather(*no_rows, &pairs.streamed, pairs.indexed, &JoinSide::output, output_schema_);
  }

 private:
  using ColumnList = std::vector<int> JoinSide::*;

  struct Cursor {
    uint32_t row = 0;        // Is the first whose pairs haven't all been made.
    uint32_t unsettled = 0;  // Is the first that has had no pair and hasn't been given up.
  };

  bool wants_only_existence() const { return kind_ == JoinKind::semi || kind_ == JoinKind::anti; }

  /// Tells whether the matches are the result as they stand, as where a foreign key meets its primary key.
  bool is_one_to_one(std::span<const uint32_t> matches) const {
    if (!index_.is_unique() || condition_ || matches.empty()) return false;
    return kind_ == JoinKind::left || kind_ == JoinKind::right || (kind_ == JoinKind::inner && all_found(matches));
  }

  ArrowSchemaPtr schema_of(ColumnList list) const {
    arrow::FieldVector fields;
    for (const JoinSide* side : {streams_right_ ? &other_ : &streamed_, streams_right_ ? &streamed_ : &other_})
      for (int column : side->*list) fields.push_back(side->rows.schema->field(column)->WithNullable(true));
    return arrow::schema(std::move(fields));
  }

  /// Makes the next block of pairs with equal keys. `matches` has for each row the partner that is due.
  Pairs next_pairs(std::span<uint32_t> matches, Cursor& cursor) const {
    const bool takes_one = index_.is_unique() || (wants_only_existence() && !condition_);
    const size_t room = std::min(work_sizes().block_pairs, takes_one ? matches.size() - cursor.row : SIZE_MAX);
    Pairs pairs;
    pairs.resize(room);
    size_t count = 0, row = cursor.row;
    if (takes_one) {
      for (const size_t end = row + room; row < end; ++row) {
        pairs.streamed[count] = row;
        pairs.indexed[count] = matches[row];
        count += matches[row] != kNoRow;
      }
    } else {
      while (row < matches.size() && count < room) {
        uint32_t partner = matches[row];
        for (; partner != kNoRow && count < room; partner = index_.next_match(partner), ++count) {
          pairs.streamed[count] = row;
          pairs.indexed[count] = partner;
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
    condition_(gather(batch, &pairs.streamed, pairs.indexed, &JoinSide::tested, tested_schema_), bits.data());
    size_t count = 0;
    for_each_set_bit(bits.data(), pairs.size(), [&](size_t i) {
      pairs.streamed[count] = pairs.streamed[i];
      pairs.indexed[count++] = pairs.indexed[i];
    });
    pairs.resize(count);
  }

  void mark_paired(const Pairs& pairs) {
    for (uint32_t row : pairs.indexed)
      if (!paired_[row].load(std::memory_order_relaxed)) paired_[row].store(true, std::memory_order_relaxed);
  }

  /// Returns the rows of an outer, semi or anti join: what it shows of the pairs, and of the rows that have had their
  /// chance and found none.
  Pairs settle(const Pairs& pairs, Cursor& cursor) const {
    Pairs shown;
    shown.resize(pairs.size() + cursor.row - std::min(cursor.row, cursor.unsettled));
    size_t count = 0;
    auto show = [&](uint32_t streamed, uint32_t indexed) {
      shown.streamed[count] = streamed;
      shown.indexed[count++] = indexed;
    };
    uint32_t unsettled = cursor.unsettled;
    auto give_up_before = [&](uint32_t row) {
      if (kind_ == JoinKind::semi) return;
      for (; unsettled < row; ++unsettled) show(unsettled, kNoRow);
    };
    for (size_t i = 0; i < pairs.size(); ++i) {
      const uint32_t row = pairs.streamed[i];
      give_up_before(row);
      if (kind_ == JoinKind::semi ? row >= unsettled : kind_ != JoinKind::anti) show(row, pairs.indexed[i]);
      unsettled = row + 1;
    }
    give_up_before(cursor.row);
    cursor.unsettled = std::max(unsettled, cursor.row);
    shown.resize(count);
    return shown;
  }

  /// Takes all rows of the batch if no `streamed` ones are named.
  BatchPtr gather(const arrow::RecordBatch& batch, const PoolVector<uint32_t>* streamed,
                  std::span<const uint32_t> indexed, ColumnList list, const ArrowSchemaPtr& schema) const {
    std::vector<ArrayPtr> columns;
    for (int column : streamed_.*list)
      columns.push_back(streamed ? take_rows(*batch.column(column), *streamed) : batch.column(column));
    for (int column : other_.*list) columns.push_back(take_rows(*indexed_->column(column), indexed));
    if (streams_right_) std::ranges::rotate(columns, columns.begin() + (streamed_.*list).size());
    return make_batch(schema, indexed.size(), std::move(columns));
  }

  const JoinKind kind_;
  const bool streams_right_;
  const JoinSide streamed_;
  const JoinSide other_;
  const JoinCondition condition_;
  BatchPtr indexed_;
  KeyIndex index_;
  std::vector<std::atomic<bool>> paired_;
  const ArrowSchemaPtr output_schema_;
  const ArrowSchemaPtr tested_schema_;
  CallContext& context_;
};

/// Cuts the rows so that a piece makes a few blocks of pairs when each row meets `partners` others. Otherwise one lane
/// would be left with all the work.
Stream in_small_pieces(const Stream& rows, uint64_t partners, CallContext& context) {
  const BatchPtr batch = collect(rows, context);
  const uint64_t piece_rows = divide_up(4 * work_sizes().block_pairs, std::max<uint64_t>(partners, 4));
  return {rows.schema, divide_up(batch->num_rows(), piece_rows),
          [=](size_t piece, Emit emit) { emit(batch->Slice(piece * piece_rows, piece_rows)); }};
}

}  // namespace

Stream join_rows(Join join, CallContext& context) {
  const JoinKind kind = join.kind;
  const bool has_keys = !join.left.keys.empty();
  ReadAhead left(join.left.rows), right(join.right.rows);
  const bool may_swap = kind == JoinKind::inner && has_keys && !join.keeps_left_order;
  const bool streams_right = kind == JoinKind::right || (may_swap && right_is_much_larger(left, right, context));
  const BatchPtr indexed = collect(std::move(streams_right ? left : right).to_stream(), context);
  ReadAhead& ahead = streams_right ? right : left;
  const bool is_short = !has_keys && ahead.pieces() < work_sizes().first_wave_pieces && ahead.read_wave(context);
  Stream streamed = std::move(ahead).to_stream();
  if (is_short) streamed = in_small_pieces(streamed, indexed->num_rows(), context);

  auto prober = std::make_shared<HashJoin>(std::move(join), streams_right, indexed, context);
  Stream joined{prober->schema(), streamed.pieces, [prober, streamed](size_t piece, Emit emit) {
                  streamed.produce(piece, [&](const BatchPtr& batch) { return prober->probe(*batch, emit); });
                }};
  if (kind != JoinKind::full) return joined;

  // Which rows are left over is known only when all pairs have been made.
  MemoryCharge charge(context.memory);
  std::vector<BatchPtr> batches = collect_batches(charge_pairs(joined, charge), context);
  const Stream left_over = stream_of(prober->left_over());
  std::ranges::move(collect_batches(left_over, context), std::back_inserter(batches));
  return stream_of(joined.schema, std::move(batches));
}

Stream charge_pairs(Stream pairs, MemoryCharge& charge) {
  auto mutex = std::make_shared<std::mutex>();
  return {pairs.schema, pairs.pieces, [pairs, mutex, &charge](size_t piece, Emit emit) {
            pairs.produce(piece, [&](const BatchPtr& batch) {
              {
                const std::lock_guard lock(*mutex);
                charge.add(batch->num_rows() * kBytesPerPair);
              }
              return emit(batch);
            });
          }};
}

}  // namespace quorvane
