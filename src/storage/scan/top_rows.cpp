// The pieces whose zones promise most are searched first. Once there are enough leaders, the last of them sets a bar
// on the first key. The bar is a column test like any other, so zones answer for most of the remaining pieces.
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

constexpr uint64_t kRowsSampledPerLeader = 512;
constexpr uint64_t kMostPiecesAfterSample = 8;

/// Says whether a row that equals the last leader in the first key can take its place.
enum class Equal : bool { may_win, loses };

/// Puts selections of different pieces into the order of the table.
using Start = std::pair<const SegmentView*, uint32_t>;

Start start_of(const Selection& selection) { return {selection.view, selection.first}; }

ColumnType stored_type_of(const Snapshot& snapshot, int column) {
  return column == kIdColumn ? ColumnType::int64 : snapshot.schema->columns[column].type;
}

/// Returns the test that rows pass if they can come before a row whose key is `last`, a chunk of that one value.
ColumnPredicate bar_of(const Chunk& last, ColumnType type, SortKey key, Equal equal) {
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

/// Returns the pieces, first those with the best value in their zones. This is only a guess at where the leaders are.
std::vector<const Selection*> by_promise(const Scan& scan, SortKey key) {
  const bool has_zones = !is_text(stored_type_of(scan.snapshot(), key.column));
  std::vector<std::pair<double, const Selection*>> ranked;
  for (const Selection& piece : scan.pieces()) {
    const ZoneMap* zone = has_zones ? piece.view->segment->zone(key.column) : nullptr;
    double rank = 0;
    if (zone && zone->is_float) rank = key.descending ? -zone->float_max() : zone->float_min();
    if (zone && !zone->is_float) rank = key.descending ? -double(zone->max) : double(zone->min);
    ranked.emplace_back(std::isnan(rank) ? 0 : rank, &piece);
  }
  std::ranges::sort(ranked);
  std::vector<const Selection*> pieces;
  for (const auto& [rank, piece] : ranked) pieces.push_back(piece);
  return pieces;
}

class Leaderboard {
 public:
  Leaderboard(const Scan& scan, std::span<const SortKey> keys, uint64_t limit)
      : scan_(scan), first_key_(keys[0]), limit_(limit) {
    for (const SortKey& key : keys) {
      gathered_keys_.push_back({int(columns_.size()), key.descending, key.nulls_first});
      columns_.push_back(key.column);
    }
  }

  /// Returns the passing rows of a piece that can still become leaders.
  Selection contenders(const Selection& piece) const {
    SegmentReader reader = scan_.reader(piece);
    if (!last_key_) return scan_.passing(piece, reader);
    const Equal equal = columns_.size() == 1 && start_of(piece) > last_start_ ? Equal::loses : Equal::may_win;
    const ColumnType type = stored_type_of(scan_.snapshot(), first_key_.column);
    const Filter bar{.tests = {bar_of(*last_key_, type, first_key_, equal)}};
    const Selection high_enough = Scan(scan_.snapshot(), {}, bar, {}, scan_.context()).passing(piece, reader);
    return high_enough.count > 0 ? scan_.passing(high_enough, reader) : high_enough;
  }

  void admit(std::vector<Selection> field) {
    std::erase_if(field, [](const Selection& selection) { return selection.count == 0; });
    if (field.empty()) return;
    std::ranges::move(leaders_, std::back_inserter(field));
    std::ranges::sort(field, {}, start_of);

    const BatchPtr keys = gather(scan_.snapshot(), field, columns_, scan_.context());
    const RowOrder order = order_rows(*keys, gathered_keys_, limit_, scan_.context());
    keep(field, order.rows, keys->num_rows());
    if (order.rows.size() == limit_) last_key_.emplace(keys->column(0)->Slice(order.rows.back(), 1));
  }

  std::vector<Selection> finish() { return std::move(leaders_); }

 private:
  /// Makes leaders of the `best` among the field's `count` rows.
  void keep(std::span<const Selection> field, std::span<const uint32_t> best, size_t count) {
    std::vector<uint64_t> is_leader(words_for_bits(count));
    for (uint32_t number : best) set_bit(is_leader.data(), number);
    leaders_.clear();
    auto holder = field.begin();
    size_t start = 0;
    for_each_set_bit(is_leader.data(), count, [&](size_t number) {
      while (number >= start + holder->count) start += holder++->count;
      if (leaders_.empty() || start_of(leaders_.back()) != start_of(*holder))
        leaders_.push_back({holder->view, holder->first});
      leaders_.back().pick(holder->rows()[number - start]);
      if (number == best.back()) last_start_ = start_of(*holder);
    });
  }

  const Scan& scan_;
  SortKey first_key_;
  uint64_t limit_;
  std::vector<int> columns_;
  std::vector<SortKey> gathered_keys_;  // They name positions in `columns_`.
  std::vector<Selection> leaders_;
  std::optional<Chunk> last_key_;  // Is the first key of the last leader, once there are enough.
  Start last_start_;               // Tells in which piece that leader lies.
};

}  // namespace

std::vector<Selection> top_rows(const Scan& scan, std::span<const SortKey> keys, uint64_t limit) {
  if (limit >= scan.snapshot().live_rows) return find_rows(scan);
  if (keys.empty() || limit == 0) return find_rows(scan, 0, limit);
  std::vector<const Selection*> pieces = by_promise(scan, keys[0]);
  Leaderboard board(scan, keys, limit);
  size_t first_wave = divide_up(2 * limit, kMorselRows);

  // A sample sets the first bar, so that no piece is sorted whole and several can be searched at once.
  Selection rest;
  if (!pieces.empty() && pieces[0]->picked.empty() && pieces[0]->count / kRowsSampledPerLeader > limit) {
    const uint32_t sampled = limit * kRowsSampledPerLeader;
    const Selection& best = *std::exchange(pieces[0], &rest);
    rest = {best.view, best.first + sampled, best.count - sampled};
    board.admit({board.contenders({best.view, best.first, sampled})});
    first_wave = std::min(limit, kMostPiecesAfterSample);
  }
  for (Rounds wave(pieces.size(), first_wave); wave; wave.advance()) {
    auto search = [&](size_t i) { return board.contenders(*pieces[wave.first() + i]); };
    board.admit(map_ordered(scan.context(), wave.size(), search));
  }
  return board.finish();
}

}  // namespace quorvane
