#include "storage/scan/deep_offset.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <array>
#include <cmath>

#include "base/numbers.h"
#include "base/parallel.h"
#include "data/array_writer.h"
#include "data/row_order.h"
#include "storage/scan/key_histogram.h"
#include "storage/scan/threshold.h"

namespace quorvane {
namespace {

/// So many rows are sorted sooner than they are narrowed.
constexpr uint64_t kFewRows = 16384;
constexpr uint64_t kSampleRows = 32768;

/// The ranks from `begin` up to, but without, `end`.
struct Ranks {
  uint64_t begin;
  uint64_t end;
};

/// Two values of a key, as arrays of one row, that are thought to enclose a page. Null stands for no bound.
struct Bracket {
  ArrayPtr first;
  ArrayPtr last;
};

Bracket bracket_in(const std::map<int64_t, uint64_t>& histogram, SortKey key, Ranks page) {
  std::vector<std::pair<int64_t, uint64_t>> counts(histogram.begin(), histogram.end());
  if (key.descending) std::ranges::reverse(counts);
  auto value_at = [&](uint64_t rank) -> ArrayPtr {
    if (counts.empty()) return nullptr;
    auto entry = counts.begin();
    while (entry + 1 != counts.end() && rank >= entry->second) rank -= entry++->second;
    FixedWriter<int64_t> value(arrow::int64(), 1);
    value[0] = entry->first;
    return value.finish();
  };
  return {value_at(page.begin), value_at(page.end - 1)};
}

/// A stratified sample of a key, in sort order: one row of every `stride_`, at a place that depends only on its number.
class KeySample {
 public:
  KeySample(const Scan& scan, SortKey key) : stride_(divide_up(count_rows(scan.morsels()) + 1, kSampleRows)) {
    const std::vector<Selection> rows = map_ordered(scan.context(), scan.morsels().size(), [&](size_t i) {
      const Selection& morsel = scan.morsels()[i];
      Selection sampled{morsel.view, morsel.first};
      for (uint64_t start = 0; start < morsel.count; start += stride_) {
        const uint64_t place = start + ((i * kMorselRows + start) * 0x9E3779B97F4A7C15 >> 32) % stride_;
        if (place < morsel.count) sampled.pick(morsel.rows()[place]);
      }
      SegmentReader reader = scan.reader(morsel);
      return scan.passing(sampled, reader);
    });
    const BatchPtr values = gather(scan.snapshot(), rows, {&key.column, 1}, scan.context());
    values_ = values->column(0);
    order_ = order_rows(*values, by_position({&key, 1}), kNoLimit, scan.context()).rows;
  }

  /// Leaves a margin of so many standard deviations on both sides of the page.
  Bracket bracket(Ranks page, double deviations) const {
    auto place_of = [&](uint64_t rank, double side) {
      const double expected = double(rank) / stride_;
      return expected + side * deviations * (std::sqrt(expected) + 1);
    };
    const double first = std::min(place_of(page.begin, -1), order_.size() - deviations);
    return {value_at(first), value_at(place_of(page.end, 1))};
  }

 private:
  ArrayPtr value_at(double place) const {
    return place >= 0 && place < order_.size() ? values_->Slice(order_[size_t(place)], 1) : nullptr;
  }

  uint64_t stride_;
  ArrayPtr values_;
  PoolVector<uint32_t> order_;
};

/// The passing rows, divided by a bracket. Those behind it are dropped.
struct Partition {
  enum Class { equal_to_first, between, equal_to_last };

  uint64_t rows_before = 0;
  std::array<std::vector<Selection>, 3> classes;

  uint64_t end() const {
    return rows_before + count_rows(classes[0]) + count_rows(classes[1]) + count_rows(classes[2]);
  }
};

/// Returns the filters for the rows up to each border of the classes. Each passes what those before it pass.
std::vector<PreparedFilter> borders_of(const Bracket& bracket, SortKey key) {
  std::vector<PreparedFilter> borders;
  auto add = [&](const ArrayPtr& value, const Filter& without_bound) {
    for (Ties ties : {Ties::fail, Ties::pass})
      borders.emplace_back(value ? Filter{.tests = {threshold_of(value, key, ties)}} : without_bound);
  };
  add(bracket.first, {.needs = Filter::Needs::any});
  add(bracket.last, {.needs = Filter::Needs::all});
  return borders;
}

Partition partition_morsel(const Scan& scan, const Selection& morsel, std::span<const PreparedFilter> borders) {
  SegmentReader reader = scan.reader(morsel);
  std::vector<SegmentFilter> filters;
  for (const PreparedFilter& border : borders) filters.push_back(border.on(reader, morsel.count));
  Partition partition;
  partition.classes.fill({{morsel.view, morsel.first}});
  scan.for_each_passing(morsel, reader, [&](const RowSelection& rows) {
    for (int64_t done = 0; done < rows.count; done += kFilterBlockRows) {
      const RowSelection block = rows.slice(done, std::min(kFilterBlockRows, rows.count - done));
      BlockBits taken, fresh;
      filters[0].passes(block, taken);
      partition.rows_before += count_bits(taken.data(), block.count);
      for (size_t i = 0; i < partition.classes.size(); ++i) {
        filters[i + 1].passes(block, fresh);
        for (size_t word = 0; word < fresh.size(); ++word) taken[word] |= fresh[word] &= ~taken[word];
        partition.classes[i].front().pick_marked(block, fresh.data());
      }
    }
    return true;
  });
  return partition;
}

Partition partition_rows(const Scan& scan, SortKey key, const Bracket& bracket) {
  const std::vector<PreparedFilter> borders = borders_of(bracket, key);
  auto of_morsel = [&](size_t i) { return partition_morsel(scan, scan.morsels()[i], borders); };
  Partition all;
  for (Partition& part : map_ordered(scan.context(), scan.morsels().size(), of_morsel)) {
    all.rows_before += part.rows_before;
    for (size_t i = 0; i < all.classes.size(); ++i)
      if (part.classes[i].front().count > 0) all.classes[i].push_back(std::move(part.classes[i].front()));
  }
  return all;
}

/// Widens the bracket until it encloses the page. In the end it has no bounds, and cannot miss.
Partition partition_by_sample(const Scan& scan, SortKey key, Ranks page) {
  const KeySample sample(scan, key);
  for (double deviations = 3;; deviations *= 4) {
    const Bracket bracket = sample.bracket(page, deviations);
    Partition partition = partition_rows(scan, key, bracket);
    if (partition.rows_before <= page.begin && (!bracket.last || partition.end() >= page.end)) return partition;
  }
}

std::optional<Partition> partition_by_histogram(const Scan& scan, SortKey key, Ranks page) {
  const auto histogram = key_histogram(scan, key.column);
  if (!histogram) return std::nullopt;
  Partition partition = partition_rows(scan, key, bracket_in(*histogram, key, page));

  // A volatile condition passes other rows the second time, and the bracket may then miss.
  uint64_t rows = 0;
  for (const auto& [value, count] : *histogram) rows += count;
  const bool encloses = partition.rows_before <= page.begin && partition.end() >= std::min(page.end, rows);
  return encloses ? std::optional(std::move(partition)) : std::nullopt;
}

/// Keeps the classes that the page touches, and narrows those whose rows are equal in the first key by the next keys.
DeepOffsetCandidates candidates_of(Partition partition, const Scan& scan, std::span<const SortKey> next_keys,
                                   Ranks page) {
  DeepOffsetCandidates found{.rows_before = partition.rows_before};
  uint64_t start = partition.rows_before;
  for (size_t i = 0; i < partition.classes.size() && start < page.end; ++i) {
    DeepOffsetCandidates part{std::move(partition.classes[i])};
    const uint64_t count = count_rows(part.rows);
    const uint64_t offset = std::min(count, page.begin - std::min(page.begin, start));
    const uint64_t limit = std::min(count, page.end - start) - offset;
    start += count;
    if (limit == 0) {
      part = {.rows_before = count};
    } else if (i != Partition::between && count > kFewRows && limit < count) {
      const Scan ties(scan.snapshot(), std::move(part.rows), {}, {}, scan.context());
      part = *select_deep_offset_candidates(ties, next_keys, offset, limit, RankSearch::histogram_or_sample);
    }
    found.rows_before += part.rows_before;
    std::ranges::move(part.rows, std::back_inserter(found.rows));
  }
  return found;
}

/// Sorts the keys of the candidates and keeps just the page, so that no other column is read for the rest.
void cut_out_page(DeepOffsetCandidates& candidates, const Scan& scan, std::span<const SortKey> keys, Ranks page) {
  const BatchPtr values = gather(scan.snapshot(), candidates.rows, columns_of(keys), scan.context());
  const RowOrder order = order_rows(*values, by_position(keys), page.end - candidates.rows_before, scan.context());
  const size_t skipped = std::min(page.begin - candidates.rows_before, order.rows.size());
  candidates = {keep_rows(candidates.rows, std::span(order.rows).subspan(skipped)), page.begin};
}

}  // namespace

std::optional<DeepOffsetCandidates> select_deep_offset_candidates(const Scan& scan, std::span<const SortKey> keys,
                                                                  uint64_t offset, uint64_t limit, RankSearch search) {
  if (keys.empty() || limit == 0) return DeepOffsetCandidates{find_rows(scan, offset, limit), offset};
  const Ranks page{offset, saturating_add(offset, limit)};
  std::optional<Partition> partition = partition_by_histogram(scan, keys[0], page);
  if (!partition && search == RankSearch::histogram) return std::nullopt;
  if (!partition && count_rows(scan.morsels()) > kFewRows && has_thresholds(*scan.snapshot().schema, keys[0].column))
    partition = partition_by_sample(scan, keys[0], page);

  DeepOffsetCandidates candidates = partition ? candidates_of(*std::move(partition), scan, keys.subspan(1), page)
                                              : DeepOffsetCandidates{find_rows(scan)};
  if (count_rows(candidates.rows) / 2 > limit) cut_out_page(candidates, scan, keys, page);
  return candidates;
}

}  // namespace quorvane
