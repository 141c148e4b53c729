#include "query/operators/partition_top.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <unordered_map>

#include "base/parallel.h"
#include "base/platform.h"
#include "base/pool_vector.h"
#include "data/take_rows.h"
#include "data/text_column.h"
#include "data/text_prefix.h"
#include "query/operators/key_index.h"
#include "storage/scan/mark_values.h"

namespace quorvane {
namespace {

constexpr uint64_t kLargestN = 256;

/// A batch is only filtered if it has this many rows for each that it must keep.
constexpr uint64_t kRowsPerKeptRow = 4;

constexpr uint64_t kSignBit = uint64_t{1} << 63;

bool has_rank_words(const arrow::DataType& type) {
  using enum arrow::Type::type;
  return is_text(type) || type.id() == INT64 || type.id() == TIMESTAMP || type.id() == DATE32 || type.id() == DOUBLE;
}

QUORVANE_ALWAYS_INLINE uint64_t word_of(int64_t number) { return number ^ kSignBit; }

QUORVANE_ALWAYS_INLINE uint64_t word_of(double number) {
  const auto bits = std::bit_cast<int64_t>(number + 0.0);  // The sum turns -0.0 into 0.0.
  return (bits ^ (bits >> 63 | kSignBit)) | -uint64_t{number != number};
}

template <class T>
QUORVANE_HOT_LOOP void write_words(const T* numbers, uint64_t flip, std::span<uint64_t> words) {
  using Wide = std::common_type_t<T, int64_t>;
  for (size_t i = 0; i < words.size(); ++i) words[i] = word_of(Wide{numbers[i]}) ^ flip;
}

/// Writes a word for each row from `first` on. A row that sorts earlier never has a larger word, but different values
/// may tie.
void write_rank_words(const arrow::Array& values, SortKey key, int64_t first, std::span<uint64_t> words) {
  const uint64_t flip = key.descending ? UINT64_MAX : 0, null_word = key.nulls_first ? 0 : UINT64_MAX;
  if (is_text(*values.type())) {
    const TextColumn texts(values);
    for (int64_t row = first; uint64_t & word : words) {
      word = texts.is_null(row) ? null_word : text_prefix(texts[row]) ^ flip;
      ++row;
    }
    return;
  }
  if (values.type_id() == arrow::Type::DOUBLE) {
    write_words(values.data()->GetValues<double>(1) + first, flip, words);
  } else if (values.type_id() == arrow::Type::DATE32) {
    write_words(values.data()->GetValues<int32_t>(1) + first, flip, words);
  } else {
    write_words(values.data()->GetValues<int64_t>(1) + first, flip, words);
  }
  if (values.null_count() > 0)
    for (size_t i = 0; i < words.size(); ++i)
      if (values.IsNull(first + i)) words[i] = null_word;
}

/// The n best words of each partition so far, as max-heaps. The top of a heap is the bound that a row has to reach.
class BestWords {
 public:
  /// This partition stands for the rows whose partition is unknown. Its bound never moves.
  static constexpr uint32_t kUnknown = 0;

  explicit BestWords(uint64_t n) : n_(n), heaps_(n, UINT64_MAX) {}

  uint64_t partitions() const { return heaps_.size() / n_; }
  uint64_t bound(uint32_t partition) const { return heaps_[partition * n_]; }

  uint32_t add_partition() {
    heaps_.resize(heaps_.size() + n_, UINT64_MAX);
    return partitions() - 1;
  }

  uint32_t partition_named(std::string_view text) {
    const auto [entry, is_new] = by_text_.try_emplace(std::string(text));
    return is_new ? entry->second = add_partition() : entry->second;
  }

  void offer(uint32_t partition, uint64_t word) {
    if (partition == kUnknown || word >= bound(partition)) return;
    const std::span heap(&heaps_[partition * n_], n_);
    size_t hole = 0;
    for (size_t child; (child = 2 * hole + 1) < heap.size(); hole = child) {
      child += child + 1 < heap.size() && heap[child + 1] > heap[child];
      heap[hole] = std::max(heap[child], word);
      word = std::min(heap[child], word);
    }
    heap[hole] = word;
  }

 private:
  uint64_t n_;
  std::vector<uint64_t> heaps_;
  std::unordered_map<std::string, uint32_t> by_text_;
};

/// Offers the rows to their partitions, and returns those that reach the bounds. No bound is above `loosest`.
std::vector<uint32_t> rows_that_reach(const arrow::Array& values, SortKey key, BestWords& best, uint64_t loosest,
                                      auto partition_of) {
  struct Candidate {
    uint64_t word;
    uint32_t row;
    uint32_t partition;
  };
  std::vector<Candidate> candidates;
  for (int64_t first = 0; first < values.length(); first += kFilterBlockRows) {
    const size_t count = std::min(kFilterBlockRows, values.length() - first);
    BlockValues<uint64_t> words;
    BlockBits may_reach;
    write_rank_words(values, key, first, {words.data(), count});
    mark_within(words.data(), count, uint64_t{0}, loosest, may_reach.data());

    // Which rows reach their bound is unpredictable, so they are listed without a branch.
    BlockValues<Candidate> reached;
    Candidate* end = reached.data();
    for_each_set_bit(may_reach.data(), count, [&](size_t i) {
      *end = {words[i], uint32_t(first + i), partition_of(first + i)};
      end += end->word <= best.bound(end->partition);
    });
    for (const Candidate& candidate : std::span(reached.data(), end)) best.offer(candidate.partition, candidate.word);
    candidates.insert(candidates.end(), reached.data(), end);
  }
  std::vector<uint32_t> rows;
  for (const auto& [word, row, partition] : candidates)
    if (word <= best.bound(partition)) rows.push_back(row);
  return rows;
}

class PartitionTopFilter {
 public:
  PartitionTopFilter(const WindowCall& call, uint64_t n, CallContext& context)
      : keys_(call.partition_by),
        first_(call.order_by[0]),
        n_(n),
        context_(context),
        of_worker_(worker_count(), BestWords(n)) {}

  BatchPtr operator()(const BatchPtr& batch) {
    if (has_too_many_ || uint64_t(batch->num_rows()) < kRowsPerKeptRow * n_) return batch;
    const auto rows = has_scan_codes(*batch) ? filter_by_codes(*batch) : filter_by_keys(batch);
    if (!rows && batch->num_rows() >= kMorselRows / 2) has_too_many_ = true;
    return rows ? take_rows(*batch, *rows, context_) : batch;
  }

 private:
  using Rows = std::optional<std::vector<uint32_t>>;

  bool pays(const arrow::RecordBatch& batch, uint64_t partitions) const {
    return uint64_t(batch.num_rows()) >= kRowsPerKeptRow * n_ * partitions;
  }

  /// Tells whether the only key is a dictionary as a scan makes it, without NULLs.
  bool has_scan_codes(const arrow::RecordBatch& batch) const {
    const arrow::ArrayData* key = keys_.size() == 1 ? batch.column_data(keys_[0]).get() : nullptr;
    return key && key->dictionary && key->GetNullCount() == 0 && key->dictionary->GetNullCount() == 0 &&
           static_cast<const arrow::DictionaryType&>(*key->type).index_type()->id() == arrow::Type::UINT32;
  }

  /// The entries of a dictionary are few, so a worker can look them up and carry its bounds from batch to batch.
  Rows filter_by_codes(const arrow::RecordBatch& batch) {
    const TextColumn texts(*batch.column(keys_[0]));
    if (!pays(batch, texts.entry_count())) return std::nullopt;
    BestWords& best = of_worker_[current_worker()];
    if (best.partitions() * n_ > kMorselRows) best = BestWords(n_);
    std::vector<uint32_t> partitions;
    uint64_t loosest = 0;
    for (int64_t code = 0; code < texts.entry_count(); ++code)
      loosest = std::max(loosest, best.bound(partitions.emplace_back(best.partition_named(texts.entry(code)))));
    const uint32_t* codes = batch.column_data(keys_[0])->GetValues<uint32_t>(1);
    return rows_that_reach(*batch.column(first_.column), first_, best, loosest,
                           [&](size_t row) { return partitions[codes[row]]; });
  }

  Rows filter_by_keys(const BatchPtr& batch) const {
    BestWords best(n_);
    PoolVector<uint32_t> partitions = KeyIndex(batch, keys_, context_).first_matches(*batch, keys_);
    for (uint32_t row = 0; row < partitions.size(); ++row) {
      const uint32_t first_row = partitions[row];
      partitions[row] = first_row == kNoRow ? BestWords::kUnknown
                        : first_row == row  ? best.add_partition()
                                            : partitions[first_row];
      if (!pays(*batch, best.partitions() - 1)) return std::nullopt;
    }
    return rows_that_reach(*batch->column(first_.column), first_, best, UINT64_MAX,
                           [&](size_t row) { return partitions[row]; });
  }

  std::vector<int> keys_;
  SortKey first_;
  uint64_t n_;
  CallContext& context_;
  std::vector<BestWords> of_worker_;
  std::atomic<bool> has_too_many_ = false;
};

}  // namespace

Stream keep_partition_tops(Stream input, const WindowCall& call, uint64_t n, CallContext& context) {
  auto is_simple = [&](int column) { return has_rank_words(*input.schema->field(column)->type()); };
  if (n == 0 || n > kLargestN || call.order_by.empty() || !is_simple(call.order_by[0].column) ||
      !std::ranges::all_of(call.partition_by, is_simple))
    return input;
  auto filter = std::make_shared<PartitionTopFilter>(call, n, context);
  input.produce = [produce = std::move(input.produce), filter](size_t morsel, Emit emit) {
    produce(morsel, [&](const BatchPtr& batch) {
      const BatchPtr kept = (*filter)(batch);
      return kept->num_rows() == 0 || emit(kept);
    });
  };
  return input;
}

}  // namespace quorvane
