// One table as one statement sees it (snapshot isolation): a list of segments, each with its deletion bitmap and its
// patches. A snapshot is immutable, needs no lock, and stays readable whatever happens to its table. The one exception
// is blobs above 64 KiB, which disappear when the table is dropped.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "base/bits.h"
#include "base/call_context.h"
#include "data/row_id.h"
#include "data/schema.h"
#include "storage/side_files/table_epoch.h"
#include "storage/snapshot/change_set.h"
#include "storage/snapshot/patches.h"

namespace quorvane {

class Segment;
struct TableImage;

/// A segment as one snapshot sees it. The segment is shared between snapshots; deletions and patches may differ.
struct SegmentView {
  std::shared_ptr<const Segment> segment;
  /// One bit for each row, set if the file or a later change deleted it. Null while no row is deleted.
  std::shared_ptr<const std::vector<uint64_t>> deletion_bits = nullptr;
  PatchesPtr patches = nullptr;  // Null while no cell is patched.
  uint32_t live_rows = 0;
  RowPosition first_position = {};

  const uint64_t* deleted() const { return deletion_bits ? deletion_bits->data() : nullptr; }
  bool is_deleted(uint32_t row) const { return deletion_bits && get_bit(deleted(), row); }
  bool is_patched(int column) const { return patches && patches->touches(column); }
  const ColumnPatch* column_patch(int column) const { return patches ? patches->cells(column) : nullptr; }
};

/// The location of a row within one snapshot.
struct RowPlace {
  uint32_t segment = 0;
  uint32_t row = 0;

  auto operator<=>(const RowPlace&) const = default;
};

struct Snapshot;
using SnapshotPtr = std::shared_ptr<const Snapshot>;

struct Snapshot {
  SchemaPtr schema;
  /// Row groups in the order of the file's directory, then appended rows by id, then the memtable. That is the order of
  /// rows without ORDER BY. Ids ascend within a segment, but the ranges of segments may overlap. Every segment has
  /// rows, although all of them may be deleted.
  std::vector<SegmentView> segments = {};
  size_t stored_segments = 0;                         // The number of leading segments that are row groups.
  std::shared_ptr<const TableImage> image = nullptr;  // The state of the file that they are from, if there is one.
  bool has_memtable_rows = false;
  uint64_t live_rows = 0;
  TableEpoch epoch = {};
  /// Row ids are comparable only between snapshots of one incarnation. CREATE, DROP and TRUNCATE start a new one.
  uint64_t incarnation = 0;

  /// Returns the highest id of any stored row, deleted or not; or 0.
  RowId highest_id() const;

  /// Returns where the live row with this id is.
  std::optional<RowPlace> locate(RowId) const;

  /// Returns one cell with its patch applied, in the kind that `value_from_array` gives.
  Value cell(RowPlace, int column) const;

  /// Counts the live rows that are NULL in the column.
  uint64_t count_nulls(int column) const;

  /// Returns the table after a change that is coerced and has its ids. The cost follows the change, not the table.
  SnapshotPtr with(const ChangeSet&, CallContext&) const;

  /// The same in place, for a snapshot that is not shared yet.
  void apply(const ChangeSet&, CallContext&);

  /// Appends a segment, with the deletions that its file records for it.
  void add_segment(std::shared_ptr<const Segment>);

  /// Sets `live_rows` and the first positions after `segments` has changed.
  void recount();
};

/// The difference between two snapshots. The ids in each list ascend.
struct ChangedRows {
  RowIds inserted;
  RowIds updated;  // Some value of these rows differs.
  RowIds deleted;
};

/// Returns how two snapshots of one incarnation differ. It reads only the segments whose views differ, and compares
/// only the columns that `before` has: a column added since changes no row.
ChangedRows changed_rows(const Snapshot& before, const Snapshot& after, CallContext&);

}  // namespace quorvane
