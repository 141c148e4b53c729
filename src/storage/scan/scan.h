// Scans: for each segment that can match, find the rows that pass, then do one thing with them.
//
// A row passes if it is live, passes the filter, and then the row test. Staged cells count throughout.
// The snapshot must outlive the scan and its selections.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "base/arrow.h"
#include "base/call_context.h"
#include "base/function_ref.h"
#include "data/row_selection.h"
#include "data/sort_key.h"
#include "storage/scan/filter.h"
#include "storage/scan/prepared_filter.h"
#include "storage/scan/segment_reader.h"
#include "storage/snapshot/snapshot.h"

namespace quorvane {

/// Is the rest of a WHERE: writes one bit for each of the rows, in whole words. It sees only rows that passed the
/// filter, some thousands at a time, in pool tasks. An empty one lets all pass.
using ResidualPredicate = std::function<void(SegmentReader&, const RowSelection&, uint64_t* bits)>;

/// Holds some rows of one segment, all within kMorselRows of `first`.
struct Selection {
  const SegmentView* view = nullptr;
  uint32_t first = 0;
  uint32_t count = 0;
  std::vector<uint16_t> picked = {};  // Is empty for a range.

  RowSelection rows() const { return {first, count, picked.empty() ? nullptr : picked.data()}; }

  /// Adds a row behind those that were picked before.
  void pick(uint32_t row) {
    picked.push_back(row - first);
    ++count;
  }
};

/// Sorts places and drops their repeats.
std::vector<RowPlace> in_table_order(std::vector<RowPlace>);

/// Turns places, which ascend and don't repeat, into selections.
std::vector<Selection> select_places(const Snapshot&, std::span<const RowPlace>);

/// Lists the places of all selected rows.
std::vector<RowPlace> places_of(const Snapshot&, std::span<const Selection>);

/// Is a question to a snapshot, cut into pieces that any lane may answer.
class Scan {
 public:
  /// Looks at all rows or, if the filter names ids, at those.
  Scan(const Snapshot&, const Filter&, ResidualPredicate, CallContext&);

  /// Looks only at the candidates.
  Scan(const Snapshot&, std::vector<Selection> candidates, const Filter&, ResidualPredicate, CallContext&);

  const Snapshot& snapshot() const { return snapshot_; }
  CallContext& context() const { return context_; }

  /// Returns the rows that are looked at, in the order of the table.
  std::span<const Selection> pieces() const { return pieces_; }

  SegmentReader reader(const Selection& piece) const { return {*snapshot_.schema, *piece.view, context_}; }

  bool passes_every_live_row() const { return filter_.tests_nothing() && !test_; }

  /// Hands the rows of a piece that pass to `visit`, some thousands at a time, until it returns false.
  void for_each_passing(const Selection& piece, SegmentReader&, FunctionRef<bool(const RowSelection&)> visit) const;

  /// Returns the rows of a piece that pass; it may stop once it has `enough`.
  Selection passing(const Selection& piece, SegmentReader&, uint64_t enough = kNoLimit) const;

 private:
  const Snapshot& snapshot_;
  std::vector<Selection> pieces_;
  PreparedFilter filter_;
  ResidualPredicate test_;
  CallContext& context_;
};

/// Returns the rows that pass in the order of the table, without the first `offset` and those behind the next `limit`.
/// Under a limit, pieces are searched in waves of 1, 2, 4, …
std::vector<Selection> find_rows(const Scan&, uint64_t offset = 0, uint64_t limit = kNoLimit);

/// Returns the `limit` passing rows that come first by the keys, which name columns of the table; among equals the
/// earlier row wins. They are returned in the order of the table, so a stable sort by the same keys is still to do.
std::vector<Selection> top_rows(const Scan&, std::span<const SortKey>, uint64_t limit);

/// Returns columns of the selected rows, without dictionaries.
BatchPtr gather(const Snapshot&, std::span<const Selection>, std::span<const int> columns, CallContext&);

}  // namespace quorvane
