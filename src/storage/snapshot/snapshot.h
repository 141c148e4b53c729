// All that one statement sees of one table: a list of segments, each under its deletions and staged cells.
// A snapshot never changes, needs no lock, and outlives whatever happens to its table; only blobs above 64 KiB go
// with a table that is dropped.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "base/bits.h"
#include "data/row_id.h"
#include "data/schema.h"
#include "storage/snapshot/change_set.h"
#include "storage/snapshot/patches.h"

namespace quorvane {

class Segment;

/// Is a segment as one snapshot sees it. Segments are shared between snapshots; what is laid over them is not.
struct SegmentView {
  std::shared_ptr<const Segment> segment;
  /// Has a bit for each row, set if the file or a later change deleted it. It is null while no row is deleted.
  std::shared_ptr<const std::vector<uint64_t>> deletion_bits = nullptr;
  PatchesPtr patches = nullptr;  // It is null while no cell is staged.
  uint32_t live_rows = 0;
  RowPosition first_position = {};

  const uint64_t* deleted() const { return deletion_bits ? deletion_bits->data() : nullptr; }
  bool is_deleted(uint32_t row) const { return deletion_bits && get_bit(deleted(), row); }
  bool is_patched(int column) const { return patches && patches->touches(column); }
  const StagedCells* staged_cells(int column) const { return patches ? patches->cells(column) : nullptr; }
};

/// Names a row within one snapshot.
struct RowPlace {
  uint32_t segment = 0;
  uint32_t row = 0;

  auto operator<=>(const RowPlace&) const = default;
};

struct Snapshot;
using SnapshotPtr = std::shared_ptr<const Snapshot>;

struct Snapshot {
  SchemaPtr schema;
  /// Lists row groups in the order of the file's directory, then appended rows by id, then unsaved rows. That is the
  /// order of rows without ORDER BY. Ids ascend within a segment; the ranges of segments may overlap. No segment is
  /// without rows, but all its rows may be deleted.
  std::vector<SegmentView> segments = {};
  size_t stored_segments = 0;  // So many of the segments are row groups.
  uint64_t live_rows = 0;
  uint64_t epoch = 0;
  /// Differs between snapshots whose ids have nothing to do with each other: CREATE, DROP and TRUNCATE move it.
  uint64_t incarnation = 0;

  /// Returns the highest id of any stored row, deleted or not; or 0.
  RowId highest_id() const;

  /// Returns where the live row with this id is.
  std::optional<RowPlace> locate(RowId) const;

  /// Returns one cell with its staged value, in the kind that `value_from_array` gives.
  Value cell(RowPlace, int column) const;

  /// Counts the live rows that are NULL in the column.
  uint64_t count_nulls(int column) const;

  /// Returns what the table would be after a change that is conformed and has its ids. It costs the change.
  SnapshotPtr with(const ChangeSet&) const;

  /// Does the same in place, to a snapshot that isn't shared yet.
  void apply(const ChangeSet&);

  /// Puts a segment behind the others, with the deletions that its file has for it.
  void add_segment(std::shared_ptr<const Segment>);

  /// Sets `live_rows` and the first positions after `segments` has changed.
  void recount();
};

/// Lists ascending ids.
struct ChangedRows {
  RowIds inserted;
  RowIds updated;  // Some value of these rows differs.
  RowIds deleted;
};

/// Returns how two snapshots of one life differ. It looks only at segments that they don't see alike, and compares
/// the columns that `before` has: a column added since changes no row.
ChangedRows changed_rows(const Snapshot& before, const Snapshot& after);

}  // namespace quorvane
