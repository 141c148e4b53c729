#include "query/operators/partition_top.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <atomic>
#include <cmath>

#include "base/platform.h"
#include "base/pool_vector.h"
#include "data/take_rows.h"
#include "data/text_column.h"
#include "data/text_prefix.h"
#include "query/operators/key_index.h"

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

/// Returns a word for each value. A row that sorts earlier never has a larger word, but different values may tie.
PoolVector<uint64_t> rank_words(const arrow::Array& values, SortKey key) {
  PoolVector<uint64_t> words(values.length());
  const uint64_t flip = key.descending ? UINT64_MAX : 0, null_word = key.nulls_first ? 0 : UINT64_MAX;
  if (is_text(*values.type())) {
    const TextColumn texts(values);
    for (size_t i = 0; i < words.size(); ++i) words[i] = texts.is_null(i) ? null_word : text_prefix(texts[i]) ^ flip;
    return words;
  }
  if (values.type_id() == arrow::Type::DOUBLE) {
    write_words(values.data()->GetValues<double>(1), flip, words);
  } else if (values.type_id() == arrow::Type::DATE32) {
    write_words(values.data()->GetValues<int32_t>(1), flip, words);
  } else {
    write_words(values.data()->GetValues<int64_t>(1), flip, words);
  }
  if (values.null_count() > 0)
    for (size_t i = 0; i < words.size(); ++i)
      if (values.IsNull(i)) words[i] = null_word;
  return words;
}

/// A number below `count` for each row. Rows with the same number are in one partition. The converse need not hold,
/// and a row may have kNoRow, which only means that more rows are kept.
struct PartitionNumbers {
  PoolVector<uint32_t> of_row;
  uint64_t count = 0;
};

/// Tells whether the array is a dictionary as a scan makes it, without NULLs.
bool has_scan_codes(const arrow::ArrayData& array) {
  return array.dictionary && array.GetNullCount() == 0 &&
         static_cast<const arrow::DictionaryType&>(*array.type).index_type()->id() == arrow::Type::UINT32;
}

PartitionNumbers number_partitions(const BatchPtr& batch, std::span<const int> keys, CallContext& context) {
  if (const arrow::ArrayData* texts = keys.size() == 1 ? batch->column_data(keys[0]).get() : nullptr;
      texts && has_scan_codes(*texts)) {
    const uint32_t* codes = texts->GetValues<uint32_t>(1);
    return {PoolVector<uint32_t>(codes, codes + texts->length), uint64_t(texts->dictionary->length)};
  }
  PartitionNumbers numbers{KeyIndex(batch, keys, context).first_matches(*batch, keys)};
  for (uint32_t row = 0; uint32_t & first_row : numbers.of_row) {
    if (first_row != kNoRow) first_row = first_row == row ? numbers.count++ : numbers.of_row[first_row];
    ++row;
  }
  return numbers;
}

/// Replaces the largest word of a max-heap by a smaller one.
void replace_largest(std::span<uint64_t> heap, uint64_t word) {
  size_t hole = 0;
  for (size_t child; (child = 2 * hole + 1) < heap.size(); hole = child) {
    child += child + 1 < heap.size() && heap[child + 1] > heap[child];
    heap[hole] = std::max(heap[child], word);
    word = std::min(heap[child], word);
  }
  heap[hole] = word;
}

/// Lists the rows that reach their partition's bound without a branch, and only then looks at the few of them.
std::vector<uint32_t> rows_that_reach(const PartitionNumbers& partitions, std::span<const uint64_t> words, uint64_t n) {
  constexpr uint32_t kStretch = 1024;
  const uint32_t* numbers = partitions.of_row.data();
  // Each heap starts with its partition's n-th best word. The one after them, for kNoRow, never changes.
  std::vector<uint64_t> heaps((partitions.count + 1) * n, UINT64_MAX);
  auto reaches = [&, count = partitions.count](uint32_t row) {
    return words[row] <= heaps[std::min<uint64_t>(numbers[row], count) * n];
  };
  std::vector<uint32_t> rows;
  for (uint32_t first = 0; first < words.size(); first += kStretch) {
    uint32_t reached[kStretch], count = 0;
    for (uint32_t row = first, end = std::min<size_t>(first + kStretch, words.size()); row < end; ++row) {
      reached[count] = row;
      count += reaches(row);
    }
    for (uint32_t row : std::span(reached, count))
      if (numbers[row] != kNoRow && reaches(row)) replace_largest({&heaps[numbers[row] * n], n}, words[row]);
    rows.insert(rows.end(), reached, reached + count);
  }
  std::erase_if(rows, std::not_fn(reaches));
  return rows;
}

}  // namespace

Stream keep_partition_tops(Stream input, const WindowCall& call, uint64_t n, CallContext& context) {
  auto type_of = [&](int column) -> const arrow::DataType& { return *input.schema->field(column)->type(); };
  // Joins and partitions need not agree on which floats are equal.
  auto is_simple = [&](int column) {
    return has_rank_words(type_of(column)) && type_of(column).id() != arrow::Type::DOUBLE;
  };
  if (n == 0 || n > kLargestN || call.order_by.empty() || !has_rank_words(type_of(call.order_by[0].column)) ||
      !std::ranges::all_of(call.partition_by, is_simple))
    return input;

  auto has_too_many = std::make_shared<std::atomic<bool>>(false);
  auto filter = [keys = call.partition_by, first = call.order_by[0], n, has_too_many, &context](const BatchPtr& batch) {
    const uint64_t rows = batch->num_rows();
    if (*has_too_many || rows < kRowsPerKeptRow * n) return batch;
    const PartitionNumbers partitions = number_partitions(batch, keys, context);
    if (rows < kRowsPerKeptRow * n * partitions.count) {
      if (rows >= kMorselRows / 2) *has_too_many = true;
      return batch;
    }
    return take_rows(*batch, rows_that_reach(partitions, rank_words(*batch->column(first.column), first), n), context);
  };
  input.produce = [produce = std::move(input.produce), filter](size_t morsel, Emit emit) {
    produce(morsel, [&](const BatchPtr& batch) { return emit(filter(batch)); });
  };
  return input;
}

}  // namespace quorvane
