// Top-k with a dynamic threshold. The morsels whose zone maps promise most are searched first. Once k rows are known,
// the last of them sets a threshold on the first key, by which zone maps rule out most of the remaining morsels.
#include "storage/scan/top_rows.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <cmath>

#include "base/error.h"
#include "base/numbers.h"
#include "base/parallel.h"
#include "base/rounds.h"
#include "data/row_order.h"
#include "storage/scan/text_lengths.h"
#include "storage/scan/threshold.h"

namespace quorvane {
namespace {

constexpr uint64_t kRowsSampledPerResult = 512;
constexpr uint64_t kMostMorselsAfterSample = 8;

/// Orders selections of different morsels as in the table.
using Start = std::pair<const SegmentView*, uint32_t>;

Start start_of(const Selection& selection) { return {selection.view, selection.first}; }

/// Does for lengths what `threshold_of` does for values.
LengthRange lengths_before(const arrow::Array& last, SortKey key, Ties ties) {
  if (last.IsNull(0)) return {.longest = key.nulls_first ? -1 : INT64_MAX, .null_passes = ties == Ties::pass};
  const int64_t length = static_cast<const arrow::Int64Array&>(last).Value(0);
  const int64_t step = ties == Ties::fail;
  if (key.descending) return {.shortest = length + step, .null_passes = key.nulls_first};
  return {.longest = length - step, .null_passes = key.nulls_first};
}

/// Returns the morsels, first those with the best value in their zone maps. The order only affects speed.
std::vector<const Selection*> by_promise(const Scan& scan, SortKey key, FirstKey first_key) {
  const bool is_text_key = key.column != kIdColumn && is_text(scan.snapshot().schema->columns[key.column].type);
  const bool is_ranked = !is_text_key || first_key == FirstKey::length;
  std::vector<std::pair<double, const Selection*>> ranked;
  for (const Selection& morsel : scan.morsels()) {
    const ZoneMap* zone = is_ranked ? morsel.view->segment->zone(key.column) : nullptr;
    double rank = 0;
    if (zone && zone->is_float) rank = key.descending ? -zone->float_max() : zone->float_min();
    if (zone && !zone->is_float) rank = key.descending ? -double(zone->max) : double(zone->min);
    ranked.emplace_back(std::isnan(rank) ? 0 : rank, &morsel);
  }
  std::ranges::sort(ranked);
  std::vector<const Selection*> morsels;
  for (const auto& [rank, morsel] : ranked) morsels.push_back(morsel);
  return morsels;
}

class TopK {
 public:
  TopK(const Scan& scan, std::span<const SortKey> keys, FirstKey first_key, uint64_t limit)
      : scan_(scan), keys_(keys), by_length_(first_key == FirstKey::length), limit_(limit) {}

  /// Returns the passing rows of a morsel that can still enter the top k.
  Selection candidates_in(const Selection& morsel) const {
    SegmentReader reader = scan_.reader(morsel);
    if (!last_key_) return scan_.passing(morsel, reader);
    const Ties ties = keys_.size() == 1 && start_of(morsel) > last_start_ ? Ties::fail : Ties::pass;
    const Selection good_enough = rows_before_last(morsel, reader, ties);
    return good_enough.count > 0 ? scan_.passing(good_enough, reader) : good_enough;
  }

  /// Tells whether the morsel's zone map leaves it a chance. This is much cheaper than waking a worker for it.
  bool may_have_candidates(const Selection& morsel) const {
    return !last_key_ || by_length_ || threshold(Ties::pass).rows_to_test(*morsel.view, Evidence::caches_too) > 0;
  }

  void admit(std::vector<Selection> candidates) {
    std::erase_if(candidates, [](const Selection& selection) { return selection.count == 0; });
    if (candidates.empty()) return;
    std::ranges::move(top_, std::back_inserter(candidates));
    std::ranges::sort(candidates, {}, start_of);

    const BatchPtr values = gather_keys(candidates);
    const RowOrder order = order_rows(*values, by_position(keys_), limit_, scan_.context());
    top_ = keep_rows(candidates, order.rows);
    if (order.rows.size() < limit_ || !has_thresholds(*scan_.snapshot().schema, keys_[0].column)) return;
    last_start_ = start_of(keep_rows(candidates, {&order.rows.back(), 1}).front());
    set_last_key(values->column(0)->Slice(order.rows.back(), 1));
  }

  std::vector<Selection> finish() { return std::move(top_); }

 private:
  const PreparedFilter& threshold(Ties ties) const { return thresholds_[ties == Ties::fail]; }

  void set_last_key(ArrayPtr key) {
    last_key_ = std::move(key);
    if (by_length_) return;
    thresholds_.clear();
    for (Ties ties : {Ties::pass, Ties::fail})
      thresholds_.emplace_back(Filter{.tests = {threshold_of(last_key_, keys_[0], ties)}});
  }

  Selection rows_before_last(const Selection& morsel, SegmentReader& reader, Ties ties) const {
    if (by_length_) return rows_of_length(reader, morsel, keys_[0].column, lengths_before(*last_key_, keys_[0], ties));
    Selection found{morsel.view, morsel.first};
    const SegmentFilter filter = threshold(ties).on(reader, morsel.count);
    for (int64_t done = 0; filter.match != ZoneMatch::none && done < morsel.count; done += kFilterBlockRows) {
      const RowSelection block = morsel.rows().slice(done, std::min(kFilterBlockRows, morsel.count - done));
      BlockBits bits;
      filter.passes(block, bits);
      found.pick_marked(block, bits.data());
    }
    return found;
  }

  BatchPtr gather_keys(std::span<const Selection> rows) const {
    const std::vector<int> columns = columns_of(keys_.subspan(by_length_));
    const BatchPtr values = gather(scan_.snapshot(), rows, columns, scan_.context());
    return by_length_ ? take(values->AddColumn(0, "", gather_lengths(scan_, rows, keys_[0].column))) : values;
  }

  const Scan& scan_;
  std::span<const SortKey> keys_;
  bool by_length_;
  uint64_t limit_;
  std::vector<Selection> top_;
  ArrayPtr last_key_;                       // The first key of the k-th row, once k rows are known.
  Start last_start_;                        // The morsel in which that row lies.
  std::vector<PreparedFilter> thresholds_;  // The rows before that key, with and without its ties.
};

}  // namespace

std::vector<Selection> top_rows(const Scan& scan, std::span<const SortKey> keys, uint64_t limit, FirstKey first_key) {
  if (limit >= scan.snapshot().live_rows) return find_rows(scan);
  if (keys.empty() || limit == 0) return find_rows(scan, 0, limit);
  std::vector<const Selection*> morsels = by_promise(scan, keys[0], first_key);
  TopK top(scan, keys, first_key, limit);
  size_t first_round = divide_up(2 * limit, kMorselRows);

  // A sample sets the first threshold, so that no morsel is sorted whole and several can be searched at once.
  Selection rest;
  if (!morsels.empty() && morsels[0]->selected.empty() && morsels[0]->count / kRowsSampledPerResult > limit) {
    const uint32_t sampled = limit * kRowsSampledPerResult;
    const Selection& best = *std::exchange(morsels[0], &rest);
    rest = {best.view, best.first + sampled, best.count - sampled};
    top.admit({top.candidates_in({best.view, best.first, sampled})});
    first_round = std::min(limit, kMostMorselsAfterSample);
  }
  for (Rounds round(morsels.size(), first_round); round; round.advance()) {
    std::vector<const Selection*> searched(&morsels[round.first()], &morsels[round.first()] + round.size());
    std::erase_if(searched, [&](const Selection* morsel) { return !top.may_have_candidates(*morsel); });
    top.admit(map_ordered(scan.context(), searched.size(), [&](size_t i) { return top.candidates_in(*searched[i]); }));
  }
  return top.finish();
}

}  // namespace quorvane
