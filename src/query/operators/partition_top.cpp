#include "query/operators/partition_top.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <atomic>
#include <cmath>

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

uint64_t word_of(int64_t number) { return number ^ kSignBit; }

uint64_t word_of(double number) {
  const auto bits = std::bit_cast<int64_t>(number + 0.0);  // The sum turns -0.0 into 0.0.
  return std::isnan(number) ? UINT64_MAX : bits ^ (bits >> 63 | kSignBit);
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
  auto fill = [&]<class T>(const T* numbers) {
    for (size_t i = 0; i < words.size(); ++i) words[i] = word_of(numbers[i] + int64_t{0}) ^ flip;
  };
  if (values.type_id() == arrow::Type::DOUBLE) {
    fill(values.data()->GetValues<double>(1));
  } else if (values.type_id() == arrow::Type::DATE32) {
    fill(values.data()->GetValues<int32_t>(1));
  } else {
    fill(values.data()->GetValues<int64_t>(1));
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

PartitionNumbers number_partitions(const BatchPtr& batch, std::span<const int> keys, CallContext& context) {
  if (keys.size() == 1 && batch->column(keys[0])->type_id() == arrow::Type::DICTIONARY) {
    const TextColumn texts(*batch->column(keys[0]));
    PartitionNumbers codes{PoolVector<uint32_t>(texts.size()), uint64_t(texts.entry_count()) + 1};
    for (int64_t row = 0; row < texts.size(); ++row) codes.of_row[row] = texts.is_null(row) ? 0 : texts.key(row) + 1;
    return codes;
  }
  PartitionNumbers numbers{KeyIndex(batch, keys, context).first_matches(*batch, keys)};
  for (uint32_t row = 0; uint32_t & first_row : numbers.of_row) {
    if (first_row != kNoRow) first_row = first_row == row ? numbers.count++ : numbers.of_row[first_row];
    ++row;
  }
  return numbers;
}

std::vector<uint32_t> rows_that_reach(const PartitionNumbers& partitions, std::span<const uint64_t> words, uint64_t n) {
  std::vector<uint64_t> heaps(partitions.count * n, UINT64_MAX);  // Each starts with its partition's n-th best word.
  for (size_t row = 0; row < words.size(); ++row) {
    if (partitions.of_row[row] == kNoRow) continue;
    const std::span heap(&heaps[partitions.of_row[row] * n], n);
    if (words[row] >= heap.front()) continue;
    std::ranges::pop_heap(heap);
    heap.back() = words[row];
    std::ranges::push_heap(heap);
  }
  std::vector<uint32_t> rows;
  for (uint32_t row = 0; row < words.size(); ++row)
    if (partitions.of_row[row] == kNoRow || words[row] <= heaps[partitions.of_row[row] * n]) rows.push_back(row);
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
