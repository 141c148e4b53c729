// Evaluates one ColumnPredicate on one segment: first the values that it accepts, then negation, NULLs and patches.
#include <arrow/array.h>
#include <arrow/util/bit_util.h>

#include <algorithm>

#include "base/numbers.h"
#include "storage/scan/prepared_filter.h"
#include "storage/scan/segment_reader.h"
#include "storage/scan/segment_search.h"
#include "storage/scan/value_set.h"

namespace quorvane {
namespace {

class AllValues final : public ValueSet {
 public:
  ZoneMatch check_zone_map(const Segment&, int) const override { return ZoneMatch::all; }
  ChunkTest test_on(const Chunk&, int64_t) const override { return {ZoneMatch::all}; }
};

ValueSetPtr make_value_set(AnyValue) { return std::make_unique<AllValues>(); }

/// Cached on the segment, since zone maps say nothing about NaN.
struct HoldsNan {
  bool value;
};

/// Cached on the segment, so that a compressed group need not be decompressed again to tell.
struct HoldsNull {
  bool value;
};

bool holds_nan(SegmentReader& reader, int column) {
  auto compute = [&] {
    const ChunkPtr chunk = reader.chunk(column);
    int64_t found = 0;
    for (int64_t first = 0; first < chunk->rows(); first += kFilterBlockRows) {
      BlockValues<double> values;
      const int64_t count = std::min(kFilterBlockRows, chunk->rows() - first);
      chunk->read({first, count}, values.data());
      for (int64_t i = 0; i < count; ++i) found |= values[i] != values[i];
    }
    return HoldsNan{found != 0};
  };
  return reader.view().segment->derived<HoldsNan>(column, compute).value;
}

bool holds_null(SegmentReader& reader, int column) {
  auto compute = [&] { return HoldsNull{reader.chunk(column)->has_nulls()}; };
  return column != kIdColumn && reader.view().segment->derived<HoldsNull>(column, compute).value;
}

/// Returns the bits of those rows of a block, which is a range itself, that lie in the ranges.
BlockBits bits_within(std::span<const RowRange> ranges, const RowSelection& block) {
  BlockBits bits{};
  for (const RowRange& range : ranges) {
    const int64_t begin = std::max(range.begin, block.first), end = std::min(range.end, block.first + block.count);
    if (begin < end)
      arrow::bit_util::SetBitsTo(reinterpret_cast<uint8_t*>(bits.data()), begin - block.first, end - begin, true);
  }
  return bits;
}

/// Returns a test that leaves out all rows but the candidates.
ChunkTest test_candidates(const ValueSet& values, const Chunk& chunk, CandidateRanges candidates) {
  int64_t rows = 0;
  for (const RowRange& range : candidates.ranges) rows += range.end - range.begin;
  ChunkTest test = values.test_on(chunk, candidates.all_match ? 0 : rows);
  if (test.match != ZoneMatch::some) return test;
  return {.mark = [mark = std::move(test.mark), candidates = std::move(candidates)](
                      const RowSelection& block, const BlockBits& open, BlockBits& accepted) {
    if (block.selected) return mark(block, open, accepted);
    BlockBits within = bits_within(candidates.ranges, block);
    std::ranges::transform(within, open, within.begin(), std::bit_and());
    if (candidates.all_match) {
      accepted = within;
    } else if (!is_empty(within)) {
      mark(block, within, accepted);
    }
  }};
}

class PreparedColumnPredicate final : public PreparedPredicate {
 public:
  explicit PreparedColumnPredicate(const ColumnPredicate& predicate)
      : column_(predicate.column),
        negated_(predicate.negated),
        null_passes_(predicate.null_passes),
        values_(std::visit([](const auto& accepted) { return make_value_set(accepted); }, predicate.accepted)) {}

  SegmentFilter on(SegmentReader& reader, int64_t rows) const override {
    SegmentFilter stored = on_stored_values(reader, rows);
    const ColumnPatch* patch = column_ == kIdColumn ? nullptr : reader.view().column_patch(column_);
    return patch ? under_patch(stored, *patch) : stored;
  }

  int64_t rows_to_test(const SegmentView& view, Evidence evidence) const override {
    const Segment& segment = *view.segment;
    if (column_ != kIdColumn && view.is_patched(column_)) return segment.rows();
    const ZoneMatch match = values_->check_zone_map(segment, column_);
    if (!passes_only_accepted())
      return evidence == Evidence::caches_too && is_known_to_fail(segment, match) ? 0 : segment.rows();
    if (match == ZoneMatch::none) return 0;
    if (evidence != Evidence::zone_maps) return rows_to_search(*values_, segment, column_);
    prefetch_search(*values_, segment, column_);
    return segment.rows();
  }

 private:
  bool passes_only_accepted() const { return !negated_ && !null_passes_; }

  /// Tells whether all values fail, and earlier scans have found no NULL or NaN that would pass instead.
  bool is_known_to_fail(const Segment& segment, ZoneMatch match) const {
    if (match != (negated_ ? ZoneMatch::all : ZoneMatch::none)) return false;
    const auto* nulls = segment.find_derived<HoldsNull>(column_);
    const auto* nans = segment.find_derived<HoldsNan>(column_);
    const bool nan_passes = negated_ && values_->rejects_nan();
    return (!null_passes_ || (nulls && !nulls->value)) && (!nan_passes || (nans && !nans->value));
  }

  SegmentFilter on_stored_values(SegmentReader& reader, int64_t rows) const {
    const Segment& segment = *reader.view().segment;
    ZoneMatch match = values_->check_zone_map(segment, column_);
    if (match == ZoneMatch::all && values_->rejects_nan() && holds_nan(reader, column_)) match = ZoneMatch::some;
    if (match != ZoneMatch::some) return on_uniform_values(reader, match);

    const bool tests_most_rows = 4 * rows > segment.rows();
    std::optional<CandidateRanges> candidates =
        tests_most_rows ? search_segment(*values_, reader, column_) : std::nullopt;
    if (!candidates) return on_chunk(reader.chunk(column_), rows);
    if (candidates->ranges.empty()) return on_uniform_values(reader, ZoneMatch::none);

    const RowRange hull{candidates->ranges.front().begin, candidates->ranges.back().end};
    const ChunkPtr chunk = reader.chunk(column_);
    SegmentFilter filter = with_negation_and_nulls(chunk, test_candidates(*values_, *chunk, *std::move(candidates)));
    if (passes_only_accepted()) filter.rows = hull;
    return filter;
  }

  /// Handles a segment in which all values or none are accepted, if possible without opening its chunk.
  SegmentFilter on_uniform_values(SegmentReader& reader, ZoneMatch match) const {
    const bool values_pass = (match == ZoneMatch::all) != negated_;
    if (values_pass == null_passes_ || !holds_null(reader, column_)) return all_or_none(values_pass);
    return with_negation_and_nulls(reader.chunk(column_), {match});
  }

  SegmentFilter on_chunk(const ChunkPtr& chunk, int64_t rows) const {
    if (chunk->encoding() == ChunkForm::absent) return all_or_none(null_passes_);
    return with_negation_and_nulls(chunk, values_->test_on(*chunk, rows));
  }

  SegmentFilter with_negation_and_nulls(ChunkPtr chunk, ChunkTest test) const {
    if (chunk->encoding() == ChunkForm::absent) return all_or_none(null_passes_);
    const bool values_pass = (test.match == ZoneMatch::all) != negated_;
    if (test.match != ZoneMatch::some && (values_pass == null_passes_ || !chunk->has_nulls()))
      return all_or_none(values_pass);

    const bool is_costly = test.is_costly;
    auto narrow = [this, chunk = std::move(chunk), test = std::move(test)](const RowSelection& block, BlockBits& bits) {
      BlockBits passing = test.match == ZoneMatch::all ? bits : BlockBits{};
      if (test.match == ZoneMatch::some) test.mark(block, bits, passing);
      if (negated_) std::ranges::transform(passing, passing.begin(), std::bit_not());
      if (chunk->has_nulls()) apply_null_rule(*chunk, block, passing);
      std::ranges::transform(bits, passing, bits.begin(), std::bit_and());
    };
    return {.match = ZoneMatch::some, .narrow = std::move(narrow), .is_costly = is_costly};
  }

  static SegmentFilter all_or_none(bool all) { return {all ? ZoneMatch::all : ZoneMatch::none}; }

  void apply_null_rule(const Chunk& chunk, const RowSelection& block, BlockBits& passing) const {
    BlockBits nulls{};
    chunk.read_nulls(block, nulls.data());
    for (size_t i = 0; i < nulls.size(); ++i)
      passing[i] = null_passes_ ? passing[i] | nulls[i] : passing[i] & ~nulls[i];
  }

  /// Tests the patched cells as a chunk of their own, and lets their results replace those of the stored values.
  SegmentFilter under_patch(const SegmentFilter& stored, const ColumnPatch& patch) const {
    const int64_t count = patch.rows.size();
    const SegmentFilter patched = on_chunk(std::make_shared<const Chunk>(patch.values), count);
    std::vector<BlockBits> passing(divide_up(count, kFilterBlockRows));
    for (int64_t first = 0; first < count; first += kFilterBlockRows)
      patched.passes({first, std::min(kFilterBlockRows, count - first)}, passing[first / kFilterBlockRows]);

    auto narrow = [stored, passing = std::move(passing), &patch](const RowSelection& block, BlockBits& bits) {
      const BlockBits open = bits;
      if (stored.match == ZoneMatch::some) stored.narrow(block, bits);
      if (stored.match == ZoneMatch::none) bits = {};
      for_each_patch(patch, block, [&](int64_t i, uint32_t cell) {
        const bool passes = get_bit(passing[cell / kFilterBlockRows].data(), cell % kFilterBlockRows);
        clear_bit(bits.data(), i);
        if (passes && get_bit(open.data(), i)) set_bit(bits.data(), i);
      });
    };
    return {.match = ZoneMatch::some, .narrow = std::move(narrow), .is_costly = stored.is_costly};
  }

  int column_;
  bool negated_;
  bool null_passes_;
  ValueSetPtr values_;
};

}  // namespace

PreparedPredicatePtr prepare_predicate(const ColumnPredicate& predicate) {
  return std::make_shared<PreparedColumnPredicate>(predicate);
}

}  // namespace quorvane
