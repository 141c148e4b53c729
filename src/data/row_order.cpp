// Rows are never compared. Every key is normalised to a sequence of 64-bit words that compare as its values
// do, and every row is one entry: as much of its current word as fits, above its row number. A round
// sorts the entries of a run; those that stay equal are the runs of the next round, which sorts by
// the rest of the word, at the next word, or at the next key.
#include "data/row_order.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <mutex>
#include <numeric>
#include <optional>
#include <vector>

#include "base/bytes.h"
#include "base/error.h"
#include "base/numbers.h"
#include "base/parallel.h"
#include "base/radix_sort.h"
#include "data/take_rows.h"
#include "data/text_column.h"

namespace quorvane {
namespace {

constexpr uint64_t kSignBit = uint64_t{1} << 63;
constexpr size_t kEntriesPerTask = 65536;
constexpr size_t kTextBytesPerWord = 7;

uint64_t word_of(int64_t number) { return static_cast<uint64_t>(number) ^ kSignBit; }

uint64_t word_of(double number) {
  const auto bits = std::bit_cast<int64_t>(number + 0.0);  // The sum turns -0.0 into 0.0.
  return number != number ? UINT64_MAX : bits ^ (bits >> 63 | kSignBit);
}

/// Returns the first seven bytes, and below them the length, where 8 stands for any longer one.
uint64_t word_of(std::string_view text) {
  if (text.size() > kTextBytesPerWord) return (__builtin_bswap64(load<uint64_t>(text.data())) & ~uint64_t{0xFF}) | 8;
  uint64_t word = text.size();
  for (size_t i = 0; i < text.size(); ++i) word |= uint64_t{static_cast<uint8_t>(text[i])} << (56 - 8 * i);
  return word;
}

/// Produces the normalised words of one key. At depth 0 they separate NULLs from values; the values begin at depth 1.
class OrderWords {
 public:
  OrderWords(ArrayPtr column, SortKey key) : column_(std::move(column)), key_(key) {
    if (is_text(*column_->type()) || is_bytes(*column_->type())) texts_.emplace(*column_);
    first_depth_ = (texts_ ? texts_->may_have_nulls() : column_->null_count() > 0) ? 0 : 1;
  }

  size_t first_depth() const { return first_depth_; }

  bool has_word_after(int64_t row, size_t depth) const {
    if (depth == 0) return !is_null(row);
    if (texts_) return (*texts_)[row].size() > depth * kTextBytesPerWord;
    return column_->type_id() == arrow::Type::FIXED_SIZE_LIST && depth < size_t(as<Vectors>().value_length());
  }

  /// Reads the word of each entry's row.
  void read(std::span<const uint64_t> entries, uint64_t row_mask, size_t depth, uint64_t* words) const {
    const uint64_t flip = (depth == 0 ? key_.nulls_first : key_.descending) ? UINT64_MAX : 0;
    auto fill = [=](auto value) {
      for (size_t i = 0; i < entries.size(); ++i) words[i] = word_of(value(entries[i] & row_mask)) ^ flip;
    };
    if (depth == 0) return fill([&](int64_t row) { return int64_t{is_null(row)}; });
    if (texts_)
      return fill([texts = *texts_, depth](int64_t row) { return texts[row].substr((depth - 1) * kTextBytesPerWord); });
    switch (column_->type_id()) {
      case arrow::Type::BOOL:
        return fill([&](int64_t row) { return int64_t{as<arrow::BooleanArray>().Value(row)}; });
      case arrow::Type::DATE32:
        return fill([days = values<int32_t>(*column_)](int64_t row) { return int64_t{days[row]}; });
      case arrow::Type::UINT32:
        return fill([numbers = values<uint32_t>(*column_)](int64_t row) { return int64_t{numbers[row]}; });
      case arrow::Type::INT64:
      case arrow::Type::TIMESTAMP:
        return fill([numbers = values<int64_t>(*column_)](int64_t row) { return numbers[row]; });
      case arrow::Type::DOUBLE:
        return fill([numbers = values<double>(*column_)](int64_t row) { return numbers[row]; });
      case arrow::Type::FIXED_SIZE_LIST:
        return fill([&, numbers = values<float>(*as<Vectors>().values())](int64_t row) {
          return double{numbers[as<Vectors>().value_offset(row) + depth - 1]};
        });
      default:
        throw Error{ErrorKind::unsupported, "Cannot sort by values of type ", column_->type()->ToString()};
    }
  }

 private:
  using Vectors = arrow::FixedSizeListArray;

  template <class Array>
  const Array& as() const {
    return static_cast<const Array&>(*column_);
  }

  template <class T>
  static const T* values(const arrow::Array& array) {
    return array.data()->GetValues<T>(1);
  }

  bool is_null(int64_t row) const { return texts_ ? texts_->is_null(row) : column_->IsNull(row); }

  ArrayPtr column_;
  SortKey key_;
  std::optional<TextColumn> texts_;
  size_t first_depth_;
};

struct Extent {
  uint64_t low = UINT64_MAX;
  uint64_t high = 0;

  void add(uint64_t word) {
    low = std::min(low, word);
    high = std::max(high, word);
  }
};

class Sorter {
 public:
  Sorter(const arrow::RecordBatch& batch, std::span<const SortKey> keys, uint64_t limit, CallContext& context)
      : limit_(std::min<uint64_t>(limit, batch.num_rows())),
        row_bits_(std::bit_width<uint64_t>(batch.num_rows())),
        entries_(batch.num_rows()),
        spare_(batch.num_rows()),
        ties_(limit_),
        context_(context) {
    for (const SortKey& key : keys) keys_.emplace_back(batch.column(key.column), key);
  }

  RowOrder run() {
    for_each_slice(0, entries_.size(), [&](size_t begin, size_t end) {
      std::iota(entries_.begin() + begin, entries_.begin() + end, begin);
    });
    std::ranges::fill(ties_, Tie::none);
    begin_key(0, entries_.size(), 0, large_runs_);
    while (!large_runs_.empty()) {
      const std::vector<Run> runs = std::exchange(large_runs_, {});
      parallel_for_rows(context_, entries_.size(), runs.size(), [&](size_t i) { sort_large(runs[i]); });
    }
    PoolVector<uint32_t> rows(limit_);
    for_each_slice(0, limit_, [&, mask = row_mask()](size_t begin, size_t end) {
      for (size_t i = begin; i < end; ++i) rows[i] = entries_[i] & mask;
    });
    return {std::move(rows), std::move(ties_)};
  }

 private:
  /// A range of entries that are equal in all words before the one at `depth` of `key`. Their rows ascend.
  struct Run {
    size_t begin, end;
    size_t key, depth;
  };

  uint64_t row_mask() const { return (uint64_t{1} << row_bits_) - 1; }
  std::span<uint64_t> entries(size_t begin, size_t end) { return {entries_.data() + begin, end - begin}; }

  template <class Task>
  void for_each_slice(size_t begin, size_t end, Task&& task) const {
    if (end - begin <= kEntriesPerTask) return task(begin, end);
    parallel_for(context_, divide_up(end - begin, kEntriesPerTask), [&](size_t i) {
      task(begin + i * kEntriesPerTask, std::min(end, begin + (i + 1) * kEntriesPerTask));
    });
  }

  /// Sorts a run for one round, then splits it into parallel tasks, without separating equal entries.
  void sort_large(Run run) {
    const bool exact = sort_round(run);
    std::vector<size_t> cuts{run.begin};
    while (cuts.back() < run.end) {
      const size_t next = std::min(cuts.back() + kEntriesPerTask, run.end);
      std::span<uint64_t> rest = entries(next, run.end);
      cuts.push_back(next + (std::ranges::upper_bound(rest, entries_[next - 1] | row_mask()) - rest.begin()));
    }
    parallel_for_rows(context_, run.end - run.begin, cuts.size() - 1, [&](size_t i) {
      std::vector<Run> open;
      add_tied_runs({cuts[i], cuts[i + 1], run.key, run.depth}, exact, open);
      finish_small(open);
    });
  }

  /// Sorts the runs completely, but leaves large ones for later.
  void finish_small(std::vector<Run>& open) {
    while (!open.empty()) {
      Run run = open.back();
      open.pop_back();
      if (run.end - run.begin > kEntriesPerTask) {
        std::lock_guard lock(mutex_);
        large_runs_.push_back(run);
      } else {
        const bool exact = sort_round(run);
        add_tied_runs(run, exact, open);
      }
    }
  }

  /// Sorts by the run's words and tells whether the entries hold all of their bits.
  bool sort_round(Run& run) {
    const Extent extent = read_words(run);
    const int bits = std::bit_width(extent.high - extent.low);
    const int dropped = std::max(0, bits + row_bits_ - 64);
    for_each_slice(run.begin, run.end,
                   [&](size_t begin, size_t end) { pack_entries(begin, end, extent.low, dropped); });
    drop_beyond_limit(run);
    radix_sort(entries(run.begin, run.end), &spare_[run.begin], row_bits_, row_bits_ + bits - dropped, context_);
    return dropped == 0;
  }

  Extent read_words(const Run& run) {
    auto read = [&](size_t begin, size_t end) {
      keys_[run.key].read(entries(begin, end), row_mask(), run.depth, &spare_[begin]);
      Extent extent;
      for (uint64_t word : std::span(&spare_[begin], end - begin)) extent.add(word);
      return extent;
    };
    if (run.end - run.begin <= kEntriesPerTask) return read(run.begin, run.end);
    Extent whole;
    for_each_slice(run.begin, run.end, [&](size_t begin, size_t end) {
      const Extent part = read(begin, end);
      std::lock_guard lock(mutex_);
      whole.add(part.low);
      whole.add(part.high);
    });
    return whole;
  }

  void pack_entries(size_t begin, size_t end, uint64_t lowest, int dropped) {
    const uint64_t mask = row_mask();
    const int row_bits = row_bits_;
    for (size_t i = begin; i < end; ++i)
      entries_[i] = (spare_[i] - lowest) >> dropped << row_bits | (entries_[i] & mask);
  }

  /// Top-k pruning: if only a small part of the run lies before the limit, drops the entries that cannot get there.
  void drop_beyond_limit(Run& run) {
    const size_t wanted = limit_ - run.begin;
    if (wanted > (run.end - run.begin) / 16) return;
    std::span<uint64_t> all = entries(run.begin, run.end);
    std::span<uint64_t> best(&spare_[run.begin], wanted);
    std::ranges::partial_sort_copy(all, best);
    const uint64_t worst = best.back() | row_mask();
    run.end -= std::ranges::remove_if(all, [=](uint64_t entry) { return entry > worst; }).size();
  }

  void add_tied_runs(const Run& sorted, bool exact, std::vector<Run>& open) {
    for_each_equal_run(entries(sorted.begin, sorted.end), row_bits_, [&](size_t begin, size_t end) {
      const Run run{sorted.begin + begin, sorted.begin + end, sorted.key, sorted.depth};
      if (run.begin >= limit_) return;
      if (!exact)
        open.push_back(run);
      else if (keys_[run.key].has_word_after(entries_[run.begin] & row_mask(), run.depth))
        open.push_back({run.begin, run.end, run.key, run.depth + 1});
      else
        begin_key(run.begin, run.end, run.key + 1, open);
    });
  }

  /// Starts on `key` for a range of entries that are equal in all earlier keys.
  void begin_key(size_t begin, size_t end, size_t key, std::vector<Run>& open) {
    const bool done = key == keys_.size();
    if (done || key == 1)
      std::fill(ties_.begin() + begin + 1, ties_.begin() + std::min(end, limit_),
                done ? Tie::all_keys : Tie::first_key);
    if (!done) open.push_back({begin, end, key, keys_[key].first_depth()});
  }

  std::vector<OrderWords> keys_;
  size_t limit_;
  int row_bits_;
  PoolVector<uint64_t> entries_;
  PoolVector<uint64_t> spare_;
  PoolVector<Tie> ties_;
  std::mutex mutex_;  // Guards `large_runs_`, and the merged extent in `read_words`.
  std::vector<Run> large_runs_;
  CallContext& context_;
};

}  // namespace

RowOrder order_rows(const arrow::RecordBatch& batch, std::span<const SortKey> keys, uint64_t limit,
                    CallContext& context) {
  if (batch.num_rows() >= kNoRow)
    throw Error{ErrorKind::unsupported, "Cannot sort ", batch.num_rows(), " rows at once; add a LIMIT or a filter"};
  if (batch.num_rows() == 0 || limit == 0) return {};
  return Sorter(batch, keys, limit, context).run();
}

}  // namespace quorvane
