#include "query/operators/cardinality.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <ranges>

#include "base/parallel.h"
#include "data/take_rows.h"
#include "query/operators/aggregate/grouping.h"
#include "query/operators/collect.h"
#include "query/operators/columns.h"
#include "query/operators/join_memory.h"
#include "query/operators/work_sizes.h"

namespace quorvane {
namespace {

constexpr uint64_t kSampledStretches = 12;
constexpr uint64_t kRowsPerStretch = 320;
constexpr int64_t kSampledValues = 1024;

/// Only a join that multiplies rows produces more in one morsel.
constexpr uint64_t kMostRowsReadAhead = 8 * kMorselRows;
constexpr uint64_t kMostBytesReadAhead = 64 << 20;

/// Returns up to `count` rows of a morsel, from its `first`-th on.
Selection stretch_of(const Selection& morsel, uint32_t first, uint32_t count) {
  count = std::min(count, morsel.count - first);
  if (morsel.selected.empty()) return {morsel.view, morsel.first + first, count};
  return {morsel.view, morsel.first, count, {&morsel.selected[first], &morsel.selected[first] + count}};
}

/// Returns the i-th row of a sample. Multiples of the golden ratio are evenly spaced, but fall in with no period of the
/// data.
uint32_t spaced_row(int64_t i, int64_t rows) { return std::fmod(i * 0.6180339887498949, 1.0) * rows; }

using Morsels = std::vector<std::vector<BatchPtr>>;

/// Appends the next round of morsels, unless one of them is too large to hold. Returns whether it did.
bool read_round(const Stream& stream, Morsels& read, CallContext& context) {
  Morsels round(std::min(work_sizes().first_round_morsels, stream.morsels - read.size()));
  std::atomic<bool> fits = true;
  parallel_for(context, round.size(), [&](size_t i) {
    uint64_t rows = 0, bytes = 0;
    stream.produce(read.size() + i, [&](const BatchPtr& batch) {
      round[i].push_back(batch);
      rows += batch->num_rows();
      bytes += batch_bytes(*batch);
      if (rows > kMostRowsReadAhead || bytes > kMostBytesReadAhead) fits = false;
      return fits.load();
    });
  });
  if (fits) std::ranges::move(round, std::back_inserter(read));
  return fits;
}

Stream replaying(Stream stream, Morsels read) {
  if (read.size() == stream.morsels) {
    std::vector<BatchPtr> batches;
    std::ranges::copy(read | std::views::join, std::back_inserter(batches));
    return stream_of(stream.schema, std::move(batches));
  }
  auto held = std::make_shared<const Morsels>(std::move(read));
  return {stream.schema, stream.morsels, [held, produce = std::move(stream.produce)](size_t morsel, Emit emit) {
            if (morsel >= held->size()) return produce(morsel, emit);
            std::ranges::find_if_not((*held)[morsel], emit);
          }};
}

}  // namespace

uint64_t row_count(std::span<const Selection> selections) {
  uint64_t rows = 0;
  for (const Selection& selection : selections) rows += selection.count;
  return rows;
}

double estimate_rows(const Scan& scan) {
  const uint64_t rows = row_count(scan.morsels());
  const bool samples_all = rows <= kSampledStretches * kRowsPerStretch;
  std::vector<Selection> sample;
  uint64_t before = 0, stretch = 0;
  auto start_of = [&](uint64_t number) { return (2 * number + 1) * rows / (2 * kSampledStretches); };
  for (const Selection& morsel : scan.morsels()) {
    if (samples_all) sample.push_back(morsel);
    for (; !samples_all && start_of(stretch) < before + morsel.count; ++stretch)
      sample.push_back(stretch_of(morsel, start_of(stretch) - before, kRowsPerStretch));
    before += morsel.count;
  }
  std::atomic<uint64_t> passing = 0;
  parallel_for_rows(scan.context(), row_count(sample), sample.size(), [&](size_t i) {
    SegmentReader reader = scan.reader(sample[i]);
    passing += scan.passing(sample[i], reader).count;
  });
  return samples_all ? passing.load() : std::max<double>(passing, 0.5) / row_count(sample) * rows;
}

double estimate_distinct(const ArrayPtr& column, CallContext& context) {
  const int64_t rows = column->length(), sampled = std::min(rows, kSampledValues);
  std::vector<uint32_t> picks(sampled);
  for (int64_t i = 0; i < sampled; ++i) picks[i] = sampled == rows ? i : spaced_row(i, rows);
  const ArrayPtr values = take_rows(*column, picks);
  const BatchPtr sample =
      arrow::RecordBatch::Make(arrow::schema({arrow::field("", values->type())}), sampled, {values});
  const double distinct = number_groups(sample, std::array{0}, context).first_rows.size();
  if (sampled == rows || distinct < sampled / 2) return distinct;
  // As with birthdays, n draws from d values repeat about n² / 2d times.
  return std::min<double>(rows, sampled * sampled / (2 * (sampled - distinct)));
}

bool is_mostly_distinct(const BatchPtr& batch, CallContext& context) {
  // With this many draws, rows that each occur twice repeat about `kMostRepeats` times in the sample.
  constexpr size_t kMostRepeats = 64;
  const int64_t rows = batch->num_rows(), draws = std::sqrt(kMostRepeats * rows);
  if (rows < 2) return true;
  // Taking each row with its neighbour also finds the repeats of sorted data.
  std::vector<uint32_t> picks;
  for (int64_t i = 0; i < draws / 2; ++i)
    picks.insert(picks.end(), {spaced_row(i, rows - 1), spaced_row(i, rows - 1) + 1});
  const BatchPtr sample = take_rows(*batch, picks, context);
  return picks.size() - number_groups(sample, all_positions(*sample->schema()), context).first_rows.size() <=
         kMostRepeats;
}

double span_of_column(const Snapshot& table, int column) {
  double lowest = HUGE_VAL, highest = -HUGE_VAL, unmapped_rows = 0;
  for (const SegmentView& view : table.segments) {
    const ZoneMap* zone = view.segment->zone(column);
    if (zone && !zone->is_float && (column == kIdColumn || !view.is_patched(column))) {
      lowest = std::min<double>(lowest, zone->min);
      highest = std::max<double>(highest, zone->max);
    } else {
      unmapped_rows += view.live_rows;
    }
  }
  return std::max(highest - lowest + 1, 0.0) + unmapped_rows;
}

StreamSize read_ahead(Stream& stream, uint64_t enough, CallContext& context) {
  Morsels read;
  uint64_t rows = 0;
  bool fits = true;
  while (fits && rows <= enough && read.size() < stream.morsels) {
    const size_t earlier = read.size();
    fits = read_round(stream, read, context);
    for (const BatchPtr& batch : read | std::views::drop(earlier) | std::views::join) rows += batch->num_rows();
  }
  const bool is_exact = read.size() == stream.morsels;
  const double estimate = is_exact ? rows : fits ? static_cast<double>(rows) * stream.morsels / read.size() : HUGE_VAL;
  stream = replaying(std::move(stream), std::move(read));
  return {estimate, is_exact};
}

}  // namespace quorvane
