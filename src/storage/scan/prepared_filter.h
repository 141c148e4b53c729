// The executable form of a Filter. Work that all segments share is done once. For each segment, zone maps then decide
// as many predicates as they can; the others run on the encoded chunks, one block of rows and one bitmap at a time.
#pragma once

#include <array>
#include <functional>
#include <memory>
#include <vector>

#include "base/bits.h"
#include "data/row_selection.h"
#include "storage/scan/filter.h"

namespace quorvane {

class SegmentReader;
struct SegmentView;
struct Snapshot;

inline constexpr int64_t kFilterBlockRows = 1024;

/// One bit for each row of a block. The bits behind its last row are clear.
using BlockBits = std::array<uint64_t, words_for_bits(kFilterBlockRows)>;

inline bool is_empty(const BlockBits& bits) { return bits == BlockBits{}; }

/// The rows from `begin` up to, but without, `end`.
struct RowRange {
  int64_t begin = 0;
  int64_t end = INT64_MAX;
};

/// Which rows of a segment pass, as far as that is known without reading them.
enum class ZoneMatch { none, some, all };

/// A filter, or a part of one, specialised for one segment.
struct SegmentFilter {
  ZoneMatch match = ZoneMatch::all;
  /// Clears the bits of the rows that don't pass. It is only set if `match` is `some`.
  std::function<void(const RowSelection& block, BlockBits&)> narrow = nullptr;
  /// No row outside passes, so a caller may skip the blocks there.
  RowRange rows = {};
  /// True if it compares texts row by row. It then runs last, on the rows that the cheap parts have left.
  bool is_costly = false;

  /// Sets the bits of the rows that pass.
  void passes(const RowSelection& block, BlockBits&) const;
};

/// What may be consulted to rule out rows. Zone maps always give the same answer; caches know more as time goes by.
enum class Evidence { zone_maps, caches_too };

/// A node of a prepared filter: a column predicate, AND or OR.
class PreparedPredicate {
 public:
  virtual ~PreparedPredicate() = default;

  /// Specialises it for the reader's segment, of which about `rows` rows will be tested. The result must not outlive
  /// it.
  virtual SegmentFilter on(SegmentReader&, int64_t rows) const = 0;

  /// Estimates the work on a segment, as a number of rows. Zero means that no row passes.
  virtual int64_t rows_to_test(const SegmentView&, Evidence) const = 0;
};

using PreparedPredicatePtr = std::shared_ptr<const PreparedPredicate>;

PreparedPredicatePtr prepare_predicate(const ColumnPredicate&);

class PreparedFilter {
 public:
  /// Given the table, it puts the most selective predicates of a conjunction first.
  explicit PreparedFilter(const Filter&, const Snapshot* = nullptr);

  bool is_trivial() const { return !prepared_; }

  /// Returns the filter for the reader's segment. Deleted rows don't pass it.
  SegmentFilter on(SegmentReader&, int64_t rows = kMorselRows) const;

  int64_t rows_to_test(const SegmentView&, Evidence) const;

 private:
  PreparedPredicatePtr prepared_;
};

}  // namespace quorvane
