#include "storage/scan/prepared_filter.h"

#include <arrow/util/bitmap_ops.h>

#include <algorithm>
#include <map>
#include <ranges>

#include "storage/scan/estimate.h"
#include "storage/scan/segment_reader.h"

namespace quorvane {
namespace {

void clear_bits(BlockBits& bits, const BlockBits& cleared) {
  for (size_t i = 0; i < bits.size(); ++i) bits[i] &= ~cleared[i];
}

SegmentFilter all_of(std::vector<SegmentFilter> parts) {
  SegmentFilter all{ZoneMatch::some};
  for (const SegmentFilter& part : parts) {
    all.rows = {std::max(all.rows.begin, part.rows.begin), std::min(all.rows.end, part.rows.end)};
    all.is_costly |= part.is_costly;
  }
  all.narrow = [parts = std::move(parts)](const RowSelection& block, BlockBits& bits) {
    for (const SegmentFilter& part : parts)
      if (!is_empty(bits)) part.narrow(block, bits);
  };
  return all;
}

/// Evaluates each part only for the rows that no earlier part has passed.
SegmentFilter any_of(std::vector<SegmentFilter> parts) {
  SegmentFilter any{.match = ZoneMatch::some, .is_costly = std::ranges::any_of(parts, &SegmentFilter::is_costly)};
  any.narrow = [parts = std::move(parts)](const RowSelection& block, BlockBits& bits) {
    BlockBits failed = bits;
    for (const SegmentFilter& part : parts) {
      if (is_empty(failed)) return;
      BlockBits passed = failed;
      part.narrow(block, passed);
      clear_bits(failed, passed);
    }
    clear_bits(bits, failed);
  };
  return any;
}

class Junction final : public PreparedPredicate {
 public:
  Junction(Filter::Needs needs, std::vector<PreparedPredicatePtr> parts)
      : needs_all_(needs == Filter::Needs::all), parts_(std::move(parts)) {}

  SegmentFilter on(SegmentReader& reader, int64_t rows) const override {
    std::vector<SegmentFilter> undecided;
    for (const PreparedPredicatePtr& part : parts_) {
      SegmentFilter filter = part->on(reader, rows);
      if (filter.match == (needs_all_ ? ZoneMatch::none : ZoneMatch::all)) return filter;
      if (filter.match == ZoneMatch::some) undecided.push_back(std::move(filter));
    }
    if (undecided.empty()) return {needs_all_ ? ZoneMatch::all : ZoneMatch::none};
    if (undecided.size() == 1) return std::move(undecided[0]);
    std::ranges::stable_partition(undecided, std::not_fn(&SegmentFilter::is_costly));
    return needs_all_ ? all_of(std::move(undecided)) : any_of(std::move(undecided));
  }

  int64_t rows_to_test(const SegmentView& view, Evidence evidence) const override {
    int64_t rows = needs_all_ ? view.segment->rows() : 0;
    for (const PreparedPredicatePtr& part : parts_) {
      const int64_t part_rows = part->rows_to_test(view, evidence);
      rows = needs_all_ ? std::min(rows, part_rows) : rows + part_rows;
    }
    return rows;
  }

 private:
  bool needs_all_;
  std::vector<PreparedPredicatePtr> parts_;
};

template <class T>
std::optional<ColumnPredicate> joined_bounds(const ColumnPredicate& lower, const ColumnPredicate& upper) {
  const auto *from = std::get_if<Range<T>>(&lower.accepted), *to = std::get_if<Range<T>>(&upper.accepted);
  if (!from || !to || from->high || to->low) return std::nullopt;
  return ColumnPredicate{lower.column, Range<T>{from->low, to->high}};
}

/// Returns one range for `x >= a AND x <= b`, which is how BETWEEN arrives, so that the column is read once.
std::optional<ColumnPredicate> as_one_range(const ColumnPredicate& lower, const ColumnPredicate& upper) {
  if (lower.column != upper.column || lower.negated || upper.negated || lower.null_passes || upper.null_passes)
    return std::nullopt;
  if (auto integers = joined_bounds<int64_t>(lower, upper)) return integers;
  if (auto floats = joined_bounds<double>(lower, upper)) return floats;
  return joined_bounds<std::string>(lower, upper);
}

PreparedPredicatePtr prepare(const Filter& filter, const Snapshot* table) {
  const std::vector<ColumnPredicate>& tests = filter.tests;
  const bool is_conjunction = filter.needs == Filter::Needs::all;
  if (tests.size() == 1 && filter.parts.empty()) return prepare_predicate(tests.front());

  std::multimap<uint64_t, PreparedPredicatePtr> by_estimate;  // Equal estimates keep their order.
  auto estimate = [&](const auto& part) {
    return table && is_conjunction ? backend_estimate_filter_rows(*table, part) : 0;
  };
  for (size_t i = 0; i < tests.size(); ++i) {
    const auto range = is_conjunction && i + 1 < tests.size() ? as_one_range(tests[i], tests[i + 1]) : std::nullopt;
    const ColumnPredicate& predicate = range ? *range : tests[i];
    by_estimate.emplace(estimate(predicate), prepare_predicate(predicate));
    if (range) ++i;
  }
  for (const Filter& part : filter.parts) by_estimate.emplace(estimate(part), prepare(part, table));

  const auto parts = std::views::values(by_estimate);
  return std::make_shared<Junction>(filter.needs, std::vector(parts.begin(), parts.end()));
}

SegmentFilter live_rows(const uint64_t* deleted) {
  return {ZoneMatch::some, [deleted](const RowSelection& block, BlockBits& bits) {
            BlockBits gone{};
            if (block.selected)
              write_bits(gone.data(), block.count, [&](size_t i) { return get_bit(deleted, block[i]); });
            else
              arrow::internal::CopyBitmap(reinterpret_cast<const uint8_t*>(deleted), block.first, block.count,
                                          reinterpret_cast<uint8_t*>(gone.data()), 0);
            clear_bits(bits, gone);
          }};
}

}  // namespace

void SegmentFilter::passes(const RowSelection& block, BlockBits& bits) const {
  bits = {};
  if (match != ZoneMatch::none) set_all_bits(bits.data(), block.count);
  if (match == ZoneMatch::some) narrow(block, bits);
}

PreparedFilter::PreparedFilter(const Filter& filter, const Snapshot* table) {
  if (!filter.passes_every_row()) prepared_ = prepare(filter, table);
}

int64_t PreparedFilter::rows_to_test(const SegmentView& view, Evidence evidence) const {
  return prepared_ ? prepared_->rows_to_test(view, evidence) : view.segment->rows();
}

SegmentFilter PreparedFilter::on(SegmentReader& reader, int64_t rows) const {
  SegmentFilter filter = prepared_ ? prepared_->on(reader, rows) : SegmentFilter{};
  const uint64_t* deleted = reader.view().deleted();
  if (!deleted || filter.match == ZoneMatch::none) return filter;
  if (filter.match == ZoneMatch::all) return live_rows(deleted);
  return all_of({live_rows(deleted), std::move(filter)});
}

}  // namespace quorvane
