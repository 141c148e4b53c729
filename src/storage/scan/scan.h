// Morsel-driven table scans with late materialisation: a scan first finds the rows that pass as selection vectors, and
// `gather` then decodes columns for those rows only.
//
// A row passes if it is live and satisfies both the filter and the residual predicate. Patches are applied throughout.
// The snapshot must outlive the scan and its selections.
#pragma once

#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "base/arrow.h"
#include "base/call_context.h"
#include "base/function_ref.h"
#include "data/row_selection.h"
#include "storage/scan/filter.h"
#include "storage/scan/prepared_filter.h"
#include "storage/scan/segment_reader.h"
#include "storage/snapshot/snapshot.h"

namespace quorvane {

/// The part of a WHERE that cannot be pushed down. It writes one bit for each of the rows, in whole words. Worker
/// threads call it with rows that passed the filter, some thousands at a time. An empty function passes all rows.
using ResidualPredicate = std::function<void(SegmentReader&, const RowSelection&, uint64_t* bits)>;

/// Some rows of one segment, all within kMorselRows of `first`.
struct Selection {
  const SegmentView* view = nullptr;
  uint32_t first = 0;
  uint32_t count = 0;
  std::vector<uint16_t> selected = {};  // The selection vector, or empty if the rows are a range.

  RowSelection rows() const { return {first, count, selected.empty() ? nullptr : selected.data()}; }

  /// Appends a row, which must come after all earlier ones.
  void pick(uint32_t row) {
    selected.push_back(row - first);
    ++count;
  }

  /// Appends those rows of a block whose bits are set.
  void pick_marked(const RowSelection& block, const uint64_t* bits);
};

uint64_t count_rows(std::span<const Selection>);

/// Numbers the selected rows from 0 on, and keeps those with the given numbers, in the order that they had.
std::vector<Selection> keep_rows(std::span<const Selection>, std::span<const uint32_t> numbers);

/// Sorts places and drops their repeats.
std::vector<RowPlace> in_table_order(std::vector<RowPlace>);

/// Turns places, which ascend and don't repeat, into selections.
std::vector<Selection> select_places(const Snapshot&, std::span<const RowPlace>);

/// Lists the places of all selected rows.
std::vector<RowPlace> places_of(const Snapshot&, std::span<const Selection>);

/// Returns the live rows that have these ids, each once and in the order of the table.
std::vector<Selection> select_ids(const Snapshot&, std::span<const int64_t> ids);

/// A filtered pass over a snapshot, cut into morsels that any worker may process.
class Scan {
 public:
  /// Scans all rows or, if the filter lists ids, only those rows.
  Scan(const Snapshot&, const Filter&, ResidualPredicate, CallContext&);

  /// Scans only the candidates.
  Scan(const Snapshot&, std::vector<Selection> candidates, const Filter&, ResidualPredicate, CallContext&);

  const Snapshot& snapshot() const { return snapshot_; }
  CallContext& context() const { return context_; }

  /// Returns the rows that are scanned, in the order of the table. Segments that zone maps rule out are not among them.
  std::span<const Selection> morsels() const { return morsels_; }

  SegmentReader reader(const Selection& morsel) const { return {*snapshot_.schema, *morsel.view, context_}; }

  bool passes_every_live_row() const { return filter_.is_trivial() && !residual_; }

  /// Estimates the work on a morsel as a number of rows, and reads none. Zero means that no row passes.
  int64_t rows_to_test(const Selection& morsel) const;

  /// Hands the passing rows of a morsel to `visit`, some thousands at a time, until it returns false. With `enough`,
  /// the first visit comes as soon as so many rows have passed the filter.
  void for_each_passing(const Selection& morsel, SegmentReader&, FunctionRef<bool(const RowSelection&)> visit,
                        uint64_t enough = kNoLimit) const;

  /// Returns the passing rows of a morsel. It may stop once it has `enough`.
  Selection passing(const Selection& morsel, SegmentReader&, uint64_t enough = kNoLimit) const;

 private:
  const Snapshot& snapshot_;
  std::vector<Selection> morsels_;
  PreparedFilter filter_;
  ResidualPredicate residual_;
  std::optional<int> searched_text_;  // The column if the filter demands that it equals one text.
  CallContext& context_;
};

/// Returns the rows that pass in the order of the table, without the first `offset` and those behind the next `limit`.
/// Under a limit, morsels are searched in rounds of 1, 2, 4, …
std::vector<Selection> find_rows(const Scan&, uint64_t offset = 0, uint64_t limit = kNoLimit);

/// Returns columns of the selected rows, without dictionaries.
BatchPtr gather(const Snapshot&, std::span<const Selection>, std::span<const int> columns, CallContext&);

}  // namespace quorvane
