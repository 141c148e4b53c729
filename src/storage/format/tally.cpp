#include "storage/format/tally.h"

#include <algorithm>

namespace quorvane {
namespace {

template <class T>
void add_extremes(const ValueBlock& block, Tally::Numbers<T>& numbers) {
  using Minimum = ExtremeRule<T, false>;
  using Maximum = ExtremeRule<T, true>;
  typename Minimum::State min{numbers.min, true};
  typename Maximum::State max{numbers.max, true};
  const Unaligned<T> values = block.values<T>();
  if (block.has_nulls()) {
    block.for_each_value([&](size_t i) {
      Minimum::add(min, values[i]);
      Maximum::add(max, values[i]);
    });
  } else {
    Minimum::add_all(min, values, block.size());
    Maximum::add_all(max, values, block.size());
  }
  numbers.min = min.best;
  numbers.max = max.best;
}

QUORVANE_HOT_LOOP Tally::Numbers<int64_t> tally_differences(const uint32_t* differences, size_t count) {
  uint64_t sum = 0;
  uint32_t min = UINT32_MAX, max = 0;
  for (size_t i = 0; i < count; ++i) {
    sum += differences[i];
    min = std::min(min, differences[i]);
    max = std::max(max, differences[i]);
  }
  return {sum, min, max};
}

bool has_narrow_differences(const Chunk& chunk) {
  const ChunkLayout& layout = chunk.layout();
  return layout.encoding == ChunkForm::bit_packed && layout.width <= 32 && !chunk.has_nulls() &&
         layout.base <= INT64_MAX - UINT32_MAX;
}

/// Works on 32 bits instead of 64, and adds the frame of reference once.
Tally tally_packed(const Chunk& chunk, const RowSelection& rows) {
  Tally::Numbers<int64_t> all;
  uint32_t differences[ValueBlock::kMostRows];
  for (int64_t done = 0; done < rows.count; done += ValueBlock::kMostRows) {
    const RowSelection block = rows.slice(done, std::min(ValueBlock::kMostRows, rows.count - done));
    chunk.read_differences(block, differences);
    all.merge(tally_differences(differences, block.count));
  }
  const int64_t base = chunk.layout().base;
  return {.integers = {all.sum + __int128{base} * rows.count, base + all.min, base + all.max}, .count = rows.count};
}

Tally tally_decoded(const Chunk& chunk, const RowSelection& rows) {
  const TallyNeeds all{.is_float = chunk.layout().physical == PhysicalType::float64, .sum = true, .extremes = true};
  MorselTally morsel(all, count_nulls(chunk, rows) > 0);
  ValueBlock block;
  for (int64_t done = 0; done < rows.count; done += ValueBlock::kMostRows) {
    block.read(chunk, rows.slice(done, std::min(ValueBlock::kMostRows, rows.count - done)));
    morsel.add(block);
  }
  return morsel.tally();
}

}  // namespace

void MorselTally::add(const ValueBlock& block) {
  tally_.count += block.size() - (block.has_nulls() ? count_bits(block.nulls().data(), block.size()) : 0);
  if (needs_.is_float) return add_floats(block);
  if (needs_.sum) tally_.integers.sum += total_of(block.values<int64_t>(), block.size());
  if (needs_.extremes) add_extremes(block, tally_.integers);
}

void MorselTally::add_floats(const ValueBlock& block) {
  if (needs_.extremes) add_extremes(block, tally_.floats);
  if (!needs_.sum) return;
  const Unaligned<double> values = block.values<double>();
  double sum = tally_.floats.sum;
  if (has_nulls_) {
    for (size_t i = 0; i < block.size(); ++i) sum += values[i];
  } else {
    float_sum_.add(values, block.size());
    sum = float_sum_.total();
  }
  tally_.floats.sum = sum;
}

std::vector<Tally> tally_morsels(const Chunk& chunk) {
  std::vector<Tally> tallies;
  for (int64_t first = 0; first < chunk.rows(); first += kMorselRows) {
    const RowSelection rows{first, std::min(kMorselRows, chunk.rows() - first)};
    tallies.push_back(has_narrow_differences(chunk) ? tally_packed(chunk, rows) : tally_decoded(chunk, rows));
  }
  return tallies;
}

uint32_t count_nulls(const Chunk& chunk, const RowSelection& rows) {
  if (!chunk.has_nulls()) return 0;
  uint64_t nulls[words_for_bits(kMorselRows)];
  chunk.read_nulls(rows, nulls);
  return count_bits(nulls, rows.count);
}

}  // namespace quorvane
