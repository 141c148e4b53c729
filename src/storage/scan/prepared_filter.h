// The executable form of a Filter. Work that all segments share is done once. For each segment, zone maps then decide
// as many predicates as they can; the others run on the encoded chunks, one block of rows and one bitmap at a time.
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

/// One bit for each row of a block. The bits behind its last row are clear.
using BlockBits = std::array<uint64_t, words_for_bits(kFilterBlockRows)>;

/// Which rows of a segment pass, as far as that is known without reading them.
enum class ZoneMatch { none, some, all };

/// A filter, or a part of one, specialised for one segment.
struct SegmentFilter {
  ZoneMatch match = ZoneMatch::all;
  /// Clears the bits of the rows that don't pass. It is only set if `match` is `some`.
  std::function<void(const RowSelection& block, BlockBits&)> narrow = nullptr;

  /// Sets the bits of the rows that pass.
  void passes(const RowSelection& block, BlockBits&) const;
};

/// Specialises a predicate for the reader's segment. The result must not outlive the predicate.
using PreparedPredicate = std::function<SegmentFilter(SegmentReader&)>;

PreparedPredicate prepare_predicate(const ColumnPredicate&);

class PreparedFilter {
 public:
  explicit PreparedFilter(const Filter&);

  bool is_trivial() const { return !prepared_; }

  /// Returns the filter for the reader's segment. Deleted rows don't pass it.
  SegmentFilter on(SegmentReader&) const;

 private:
  PreparedPredicate prepared_;
};

}  // namespace quorvane
