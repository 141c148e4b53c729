#include "storage/scan/scan.h"

#include <arrow/record_batch.h>

#include <algorithm>
#include <array>
#include <numeric>

#include "base/bits.h"
#include "base/list_bits.h"
#include "base/numbers.h"
#include "base/parallel.h"
#include "base/rounds.h"
#include "data/array_writer.h"
#include "storage/scan/segment_search.h"

namespace quorvane {
namespace {

/// Rows are handed on in batches of this size, so that their columns stay in the second-level cache.
constexpr int64_t kRowsPerVisit = 8192;

/// A scan tests this many ids in the time that it takes to look one up.
constexpr uint64_t kRowsLikeOneLookUp = 256;

// A read of so few rows from so few segments counts as a point read in the page cache.
constexpr int64_t kRowsOfShortRead = 1024;
constexpr size_t kSegmentsOfShortRead = 16;

/// Returns the ids that a predicate passes, if it lists them.
std::optional<std::span<const int64_t>> listed_ids(const ColumnPredicate& test) {
  if (test.column != kIdColumn || test.negated) return std::nullopt;
  if (const auto* list = std::get_if<OneOf<int64_t>>(&test.accepted)) return list->values;
  const auto* range = std::get_if<Range<int64_t>>(&test.accepted);
  if (range && range->sole_value()) return std::span(range->sole_value(), 1);
  return std::nullopt;
}

std::optional<int> searched_text(const Filter& filter) {
  if (filter.needs != Filter::Needs::all) return std::nullopt;
  for (const ColumnPredicate& test : filter.tests)
    if (auto* range = std::get_if<Range<std::string>>(&test.accepted); range && range->sole_value() && !test.negated)
      return test.column;
  return std::nullopt;
}

std::vector<Selection> candidates_for(const Snapshot& snapshot, const Filter& filter) {
  if (filter.needs == Filter::Needs::all)
    for (const ColumnPredicate& test : filter.tests)
      if (auto ids = listed_ids(test); ids && ids->size() <= 1 + snapshot.live_rows / kRowsLikeOneLookUp)
        return select_ids(snapshot, *ids);
  std::vector<Selection> morsels;
  morsels.reserve(snapshot.segments.size());
  for (const SegmentView& view : snapshot.segments)
    for (int64_t first = 0; view.live_rows > 0 && first < view.segment->rows(); first += kMorselRows)
      morsels.push_back({&view, uint32_t(first), uint32_t(std::min(kMorselRows, view.segment->rows() - first))});
  return morsels;
}

/// A buffer for the selection vector of one morsel.
class SelectionBuffer {
 public:
  explicit SelectionBuffer(int64_t first) : first_(first) {}

  int64_t count() const { return count_; }
  void clear() { count_ = 0; }

  /// Returns them as a range if there is no gap, since a range is read faster.
  RowSelection rows() const {
    if (selected_[count_ - 1] - selected_[0] + 1 == count_) return {first_ + selected_[0], count_};
    return {first_, count_, selected_.data()};
  }

  /// Appends those of the rows whose bits are set. They may be the rows that were held before `clear`.
  void add(const RowSelection& rows, const uint64_t* bits) {
    uint16_t* out = &selected_[count_];
    if (rows.selected)
      for_each_set_bit(bits, rows.count, [&, selected = rows.selected](size_t i) { *out++ = selected[i]; });
    else if (count_bits(bits, rows.count) > 0)
      out = list_set_bits(bits, rows.count, rows.first - first_, out);
    count_ = out - selected_.data();
  }

  void keep_passing(const ResidualPredicate& test, SegmentReader& reader) {
    std::array<uint64_t, words_for_bits(kCapacity)> bits;
    const RowSelection tested = rows();
    test(reader, tested, bits.data());
    clear();
    add(tested, bits.data());
  }

 private:
  static constexpr int64_t kCapacity = kRowsPerVisit + kFilterBlockRows + kListSlack;

  int64_t first_;
  int64_t count_ = 0;
  std::array<uint16_t, kCapacity> selected_;
};

/// Drops the leading morsels that `offset` skips entirely, without reading them, and reduces `offset` by their rows.
std::span<const Selection> skip_live_rows(std::span<const Selection> morsels, uint64_t& offset) {
  for (; !morsels.empty(); morsels = morsels.subspan(1)) {
    const SegmentView& view = *morsels[0].view;
    if (view.deleted() && morsels[0].count < view.segment->rows()) break;
    const uint32_t live = view.deleted() ? view.live_rows : morsels[0].count;
    if (live > offset) break;
    offset -= live;
  }
  return morsels;
}

/// Returns the passing rows of those morsels that may have some. A lookup has little to do, and doesn't wake the pool.
std::vector<Selection> search(const Scan& scan, std::span<const Selection> morsels, uint64_t enough) {
  std::vector<const Selection*> searched;
  uint64_t rows = 0;
  for (const Selection& morsel : morsels) {
    const int64_t to_test = scan.rows_to_test(morsel);
    if (to_test > 0) searched.push_back(&morsel);
    rows += to_test;
  }
  std::vector<Selection> found(searched.size());
  scan.context().check_cancelled();
  parallel_for_rows(scan.context(), rows, searched.size(), [&](size_t i) {
    SegmentReader reader = scan.reader(*searched[i]);
    found[i] = scan.passing(*searched[i], reader, enough);
  });
  return found;
}

void cut(Selection& selection, uint32_t skipped, uint32_t taken) {
  selection.count = taken;
  if (selection.selected.empty())
    selection.first += skipped;
  else
    selection.selected.erase(selection.selected.begin(), selection.selected.begin() + skipped);
}

}  // namespace

void Selection::pick_marked(const RowSelection& block, const uint64_t* bits) {
  const size_t marked = count_bits(bits, block.count);
  if (marked == 0) return;
  selected.resize(count + marked + kListSlack);
  uint16_t* out = &selected[count];
  if (block.selected) {
    for_each_set_bit(bits, block.count, [&](size_t i) { *out++ = block[i] - first; });
  } else {
    list_set_bits(bits, block.count, block.first - first, out);
  }
  selected.resize(count += marked);
}

uint64_t count_rows(std::span<const Selection> selections) {
  return std::transform_reduce(selections.begin(), selections.end(), uint64_t{0}, std::plus(),
                               std::mem_fn(&Selection::count));
}

std::vector<Selection> keep_rows(std::span<const Selection> selections, std::span<const uint32_t> numbers) {
  const uint64_t count = count_rows(selections);
  std::vector<uint64_t> is_kept(words_for_bits(count));
  for (uint32_t number : numbers) set_bit(is_kept.data(), number);
  std::vector<Selection> kept;
  auto holder = selections.begin(), last_holder = selections.end();
  size_t start = 0;
  for_each_set_bit(is_kept.data(), count, [&](size_t number) {
    while (number >= start + holder->count) start += holder++->count;
    if (std::exchange(last_holder, holder) != holder) kept.push_back({holder->view, holder->first});
    kept.back().pick(holder->rows()[number - start]);
  });
  return kept;
}

std::vector<RowPlace> in_table_order(std::vector<RowPlace> places) {
  std::ranges::sort(places);
  places.erase(std::ranges::unique(places).begin(), places.end());
  return places;
}

std::vector<Selection> select_places(const Snapshot& snapshot, std::span<const RowPlace> places) {
  std::vector<Selection> selections;
  for (auto [segment, row] : places) {
    const SegmentView* view = &snapshot.segments[segment];
    if (selections.empty() || selections.back().view != view || row - selections.back().first >= kMorselRows)
      selections.push_back({view, row});
    selections.back().pick(row);
  }
  return selections;
}

std::vector<RowPlace> places_of(const Snapshot& snapshot, std::span<const Selection> selections) {
  std::vector<RowPlace> places;
  for (const Selection& selection : selections) {
    const RowSelection rows = selection.rows();
    const uint32_t segment = selection.view - snapshot.segments.data();
    for (int64_t i = 0; i < rows.count; ++i) places.push_back({segment, uint32_t(rows[i])});
  }
  return places;
}

std::vector<Selection> select_ids(const Snapshot& snapshot, std::span<const int64_t> ids) {
  std::vector<RowPlace> places;
  for (int64_t id : ids)
    if (auto place = snapshot.locate(static_cast<RowId>(id))) places.push_back(*place);
  return select_places(snapshot, in_table_order(std::move(places)));
}

Scan::Scan(const Snapshot& snapshot, const Filter& filter, ResidualPredicate test, CallContext& context)
    : Scan(snapshot, candidates_for(snapshot, filter), filter, std::move(test), context) {}

Scan::Scan(const Snapshot& snapshot, std::vector<Selection> candidates, const Filter& filter, ResidualPredicate test,
           CallContext& context)
    : snapshot_(snapshot),
      morsels_(std::move(candidates)),
      filter_(filter, &snapshot),
      residual_(std::move(test)),
      searched_text_(searched_text(filter)),
      context_(context) {
  std::erase_if(morsels_,
                [&](const Selection& morsel) { return filter_.rows_to_test(*morsel.view, Evidence::zone_maps) == 0; });
}

int64_t Scan::rows_to_test(const Selection& morsel) const {
  return std::min<int64_t>(morsel.count, filter_.rows_to_test(*morsel.view, Evidence::caches_too));
}

void Scan::for_each_passing(const Selection& morsel, SegmentReader& reader,
                            FunctionRef<bool(const RowSelection&)> visit, uint64_t enough) const {
  if (enough == 1 && searched_text_ && morsel.selected.empty()) string_first_id_index(reader, *searched_text_);
  const SegmentFilter filter = filter_.on(reader, morsel.count);
  if (filter.match == ZoneMatch::none) return;
  const RowSelection all = morsel.rows();
  if (filter.match == ZoneMatch::all && !residual_) {
    for (int64_t done = 0; done < all.count; done += kRowsPerVisit)
      if (!visit(all.slice(done, std::min(kRowsPerVisit, all.count - done)))) return;
    return;
  }

  // Whole blocks are skipped, so that the visits are the same whether or not the filter knows where its rows lie.
  int64_t done =
      all.selected ? 0 : std::max<int64_t>(filter.rows.begin - all.first, 0) / kFilterBlockRows * kFilterBlockRows;
  const int64_t end = all.selected ? all.count : std::min(all.count, filter.rows.end - all.first);
  int64_t rows_per_visit = std::clamp<uint64_t>(enough, 1, kRowsPerVisit);
  for (SelectionBuffer selected(all.first); done < end; selected.clear()) {
    while (done < end && selected.count() < rows_per_visit) {
      const RowSelection block = all.slice(done, std::min(kFilterBlockRows, all.count - done));
      BlockBits bits;
      filter.passes(block, bits);
      selected.add(block, bits.data());
      done += block.count;
    }
    rows_per_visit = std::min(2 * selected.count(), kRowsPerVisit);
    if (residual_ && selected.count() > 0) selected.keep_passing(residual_, reader);
    if (selected.count() > 0 && !visit(selected.rows())) return;
  }
}

Selection Scan::passing(const Selection& morsel, SegmentReader& reader, uint64_t enough) const {
  Selection found{morsel.view, morsel.first};
  auto append = [&](const RowSelection& rows) {
    const bool goes_on_as_range = found.selected.empty() && !rows.selected && rows.first == found.first + found.count;
    if (!goes_on_as_range) {
      const size_t listed = found.selected.size();
      found.selected.resize(found.count + rows.count);
      std::iota(found.selected.begin() + listed, found.selected.begin() + found.count, listed);
      uint16_t* out = &found.selected[found.count];
      if (rows.selected)
        std::copy_n(rows.selected, rows.count, out);
      else
        std::iota(out, out + rows.count, rows.first - found.first);
    }
    found.count += rows.count;
    return found.count < enough;
  };
  for_each_passing(morsel, reader, append, enough);
  return found;
}

std::vector<Selection> find_rows(const Scan& scan, uint64_t offset, uint64_t limit) {
  const auto morsels = scan.passes_every_live_row() ? skip_live_rows(scan.morsels(), offset) : scan.morsels();
  std::vector<Selection> found;
  for (Rounds round(morsels.size(), limit == kNoLimit ? morsels.size() : 1); round && limit > 0; round.advance()) {
    for (Selection& selection :
         search(scan, morsels.subspan(round.first(), round.size()), saturating_add(offset, limit))) {
      const uint64_t skipped = std::min<uint64_t>(offset, selection.count);
      const uint64_t taken = std::min(limit, selection.count - skipped);
      offset -= skipped;
      limit -= taken;
      cut(selection, skipped, taken);
      if (taken > 0) found.push_back(std::move(selection));
    }
  }
  return found;
}

BatchPtr gather(const Snapshot& snapshot, std::span<const Selection> selections, std::span<const int> columns,
                CallContext& context) {
  ArrowSchemaPtr schema = schema_of_columns(*snapshot.schema, columns);
  std::vector<TypePtr> types;
  types.reserve(columns.size());
  for (const auto& field : schema->fields()) types.push_back(field->type());
  std::vector<int64_t> counts;
  for (const Selection& selection : selections) counts.push_back(selection.count);

  const int64_t rows = count_rows(selections);
  const bool is_short = rows <= kRowsOfShortRead && selections.size() <= kSegmentsOfShortRead;
  auto open = [&](size_t part) {
    SegmentReader reader(*snapshot.schema, *selections[part].view, context,
                         is_short ? ReadPattern::point : ReadPattern::scan);
    std::vector<ChunkRows> values;
    values.reserve(columns.size());
    for (int column : columns) values.push_back(reader.encoded_values(column, selections[part].rows()));
    return values;
  };
  return make_batch(std::move(schema), rows, columns_to_arrow(types, counts, open, context));
}

}  // namespace quorvane
