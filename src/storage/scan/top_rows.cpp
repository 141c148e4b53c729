// Top-k with a dynamic threshold. The morsels whose zone maps promise most are searched first. Once k rows are known,
// the last of them sets a threshold on the first key. The threshold is a predicate like any other, so zone maps rule
// out most of the remaining morsels.
#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <cmath>

#include "base/bits.h"
#include "base/numbers.h"
#include "base/parallel.h"
#include "base/rounds.h"
#include "data/row_order.h"
#include "storage/scan/scan.h"

namespace quorvane {
namespace {

constexpr uint64_t kRowsSampledPerResult = 512;
constexpr uint64_t kMostMorselsAfterSample = 8;

/// Whether a row that equals the k-th row in the first key can take its place.
enum class Equal : bool { may_win, loses };

/// Orders selections of different morsels as in the table.
using Start = std::pair<const SegmentView*, uint32_t>;

Start start_of(const Selection& selection) { return {selection.view, selection.first}; }

ColumnType stored_type_of(const Snapshot& snapshot, int column) {
  return column == kIdColumn ? ColumnType::int64 : snapshot.schema->columns[column].type;
}

/// Returns the predicate that rows pass if they can come before a row whose key is `last`, a chunk of that one value.
ColumnPredicate threshold_of(const Chunk& last, ColumnType type, SortKey key, Equal equal) {
  if (last.is_null(0)) return {key.column, AnyValue{}, key.nulls_first, equal == Equal::may_win};
  auto up_to = [&]<class T>(T value) {
    const Bound<T> high{std::move(value), (equal == Equal::loses) != key.descending};
    return ColumnPredicate{key.column, Range<T>{std::nullopt, high}, key.descending, key.nulls_first};
  };
  if (is_text(type)) return up_to(std::string(last.text(0)));
  if (traits(type).physical == PhysicalType::int64) {
    int64_t number;
    last.read({0, 1}, &number);
    return up_to(number);
  }
  if (is_float(type)) {
    double number;
    last.read({0, 1}, &number);
    if (!std::isnan(number)) return up_to(number);
  }
  return {key.column, AnyValue{}, false, key.nulls_first};
}

/// Returns the morsels, first those with the best value in their zone maps. The order only affects speed.
std::vector<const Selection*> by_promise(const Scan& scan, SortKey key) {
  const bool is_ranked = !is_text(stored_type_of(scan.snapshot(), key.column));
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
  TopK(const Scan& scan, std::span<const SortKey> keys, uint64_t limit)
      : scan_(scan), first_key_(keys[0]), limit_(limit) {
    for (const SortKey& key : keys) {
      gathered_keys_.push_back({int(columns_.size()), key.descending, key.nulls_first});
      columns_.push_back(key.column);
    }
  }

  /// Returns the passing rows of a morsel that can still enter the top k.
  Selection candidates_in(const Selection& morsel) const {
    SegmentReader reader = scan_.reader(morsel);
    if (!last_key_) return scan_.passing(morsel, reader);
    const Equal equal = columns_.size() == 1 && start_of(morsel) > last_start_ ? Equal::loses : Equal::may_win;
    const ColumnType type = stored_type_of(scan_.snapshot(), first_key_.column);
    const Filter threshold{.tests = {threshold_of(*last_key_, type, first_key_, equal)}};
    const Selection high_enough = Scan(scan_.snapshot(), {}, threshold, {}, scan_.context()).passing(morsel, reader);
    return high_enough.count > 0 ? scan_.passing(high_enough, reader) : high_enough;
  }

  void admit(std::vector<Selection> candidates) {
    std::erase_if(candidates, [](const Selection& selection) { return selection.count == 0; });
    if (candidates.empty()) return;
    std::ranges::move(top_, std::back_inserter(candidates));
    std::ranges::sort(candidates, {}, start_of);

    const BatchPtr keys = gather(scan_.snapshot(), candidates, columns_, scan_.context());
    const RowOrder order = order_rows(*keys, gathered_keys_, limit_, scan_.context());
    keep(candidates, order.rows, keys->num_rows());
    if (order.rows.size() == limit_) last_key_.emplace(keys->column(0)->Slice(order.rows.back(), 1));
  }

  std::vector<Selection> finish() { return std::move(top_); }

 private:
  /// Makes the `best` among the `count` candidate rows the current top k.
  void keep(std::span<const Selection> candidates, std::span<const uint32_t> best, size_t count) {
    std::vector<uint64_t> is_top(words_for_bits(count));
    for (uint32_t number : best) set_bit(is_top.data(), number);
    top_.clear();
    auto holder = candidates.begin();
    size_t start = 0;
    for_each_set_bit(is_top.data(), count, [&](size_t number) {
      while (number >= start + holder->count) start += holder++->count;
      if (top_.empty() || start_of(top_.back()) != start_of(*holder)) top_.push_back({holder->view, holder->first});
      top_.back().pick(holder->rows()[number - start]);
      if (number == best.back()) last_start_ = start_of(*holder);
    });
  }

  const Scan& scan_;
  SortKey first_key_;
  uint64_t limit_;
  std::vector<int> columns_;
  std::vector<SortKey> gathered_keys_;  // The keys, as positions in `columns_`.
  std::vector<Selection> top_;
  std::optional<Chunk> last_key_;  // The first key of the k-th row, once k rows are known.
  Start last_start_;               // The morsel in which that row lies.
};

}  // namespace

std::vector<Selection> top_rows(const Scan& scan, std::span<const SortKey> keys, uint64_t limit) {
  if (limit >= scan.snapshot().live_rows) return find_rows(scan);
  if (keys.empty() || limit == 0) return find_rows(scan, 0, limit);
  std::vector<const Selection*> morsels = by_promise(scan, keys[0]);
  TopK top(scan, keys, limit);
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
    auto search = [&](size_t i) { return top.candidates_in(*morsels[round.first() + i]); };
    top.admit(map_ordered(scan.context(), round.size(), search));
  }
  return top.finish();
}

}  // namespace quorvane
