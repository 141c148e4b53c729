// A Filter at work. What all segments need of it is prepared once. For each segment, zones then decide as many tests
// as they can; the others run on the encoded chunks, a block of rows at a time and with one bitmap each.
#pragma once

#include <array>
#include <functional>
#include <vector>

#include "base/bits.h"
#include "data/row_selection.h"
#include "storage/scan/filter.h"

namespace quorvane {

class SegmentReader;

inline constexpr int64_t kFilterBlockRows = 1024;

/// Has a bit for each row of a block. The bits behind its last row are clear.
using BlockBits = std::array<uint64_t, words_for_bits(kFilterBlockRows)>;

/// Says which rows of a segment pass, as far as that is known without looking at them.
enum class ZoneMatch { none, some, all };

/// Is a filter, or a part of one, on one segment.
struct SegmentFilter {
  ZoneMatch verdict = ZoneMatch::all;
  /// Clears the bits of the rows that don't pass. Only the verdict `some` has it.
  std::function<void(const RowSelection& block, BlockBits&)> narrow = nullptr;

  /// Sets the bits of the rows that pass.
  void passes(const RowSelection& block, BlockBits&) const;
};

/// Makes the filter for the reader's segment. What it returns must not outlive it.
using PreparedPredicate = std::function<SegmentFilter(SegmentReader&)>;

PreparedPredicate prepare_test(const ColumnPredicate&);

class PreparedFilter {
 public:
  explicit PreparedFilter(const Filter&);

  bool tests_nothing() const { return !prepared_; }

  /// Returns the filter for the reader's segment. Deleted rows don't pass it.
  SegmentFilter on(SegmentReader&) const;

 private:
  PreparedPredicate prepared_;
};

}  // namespace quorvane
