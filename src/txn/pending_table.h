// What an open transaction has done to one table. The changes lie in a snapshot of its own, which its queries read;
// beside it stand only the ids that were touched.
#pragma once

#include <optional>
#include <set>
#include <vector>

#include "base/call_context.h"
#include "storage/table/table.h"

namespace quorvane {

class PendingTable {
 public:
  /// Is a state to come back to.
  struct Mark {
    SnapshotPtr view;
    // These count the entries of the lists that are in force.
    size_t inserted = 0, updated = 0, deleted = 0, vectors = 0;
  };

  PendingTable(TablePtr table, SnapshotPtr base) : table_(std::move(table)), base_(base), now_{std::move(base)} {}
  PendingTable(const PendingTable&) = delete;
  /// Gives back the ids and numbers that no committed row has, if they are still the last ones.
  ~PendingTable();

  const TablePtr& table() const { return table_; }
  const SnapshotPtr& base() const { return base_; }
  const SnapshotPtr& view() const { return now_.view; }
  bool is_changed() const { return now_.inserted + now_.updated + now_.deleted > 0; }

  /// Completes and conforms the change, whose ids name live rows, and makes it in the view. After an error nothing
  /// has changed. Constraints are not looked at.
  void change(ChangeSet, CallContext&);

  const Mark& mark() const { return now_; }
  void go_back(Mark mark) { now_ = std::move(mark); }

  /// Returns the ascending ids of the rows of the base that were updated or deleted.
  RowIds written_ids() const;

  /// Returns one change that leads from the base to the view. Its inserts have the columns that any statement gave.
  ChangeSet net_change(CallContext&) const;

  /// Throws if the table was truncated and others may have been given the transaction's AUTOINCREMENT numbers since.
  /// They cannot be drawn again as ids are, because the transaction may have stored them elsewhere.
  void check_numbers(const Snapshot& now, CallContext&) const;

  /// Says that the inserted rows may have reached the table, so that their ids are not given back.
  void keep_ids() { kept_ids_ = now_.inserted; }

 private:
  struct Cell {
    int column;
    RowId id;
    auto operator<=>(const Cell&) const = default;
  };

  /// Is the stretch of AUTOINCREMENT numbers that this transaction reserved last.
  struct Reservation {
    int64_t after = 0, last = 0;
    uint64_t incarnation = 0;  // A new life of the table voids it.
  };

  /// Tells whether nobody has reserved numbers since this transaction did.
  bool holds_last_reservation() const;

  BatchPtr completed(BatchPtr rows, CallContext&);
  void remember_vectors(const ChangeSet&);
  ArrayPtr values_of(int column, const RowIds&, CallContext&) const;
  RowIds next_ids(size_t count);
  bool is_inserted(RowId) const;

  TablePtr table_;
  SnapshotPtr base_;
  Mark now_;
  RowIds ids_;  // They ascend. Those behind the inserted ones were rolled back and are used again.
  std::vector<Cell> updated_;
  RowIds deleted_;
  /// Holds what was given for quantized columns. The view has lost some of it, and would lose more a second time.
  std::vector<std::pair<Cell, Value>> vectors_;
  std::set<int> given_columns_;
  size_t kept_ids_ = 0;
  Reservation numbers_;
  int64_t lowest_number_ = INT64_MAX;  // Is the lowest that was drawn.
  std::optional<uint64_t> incarnation_of_first_number_;
};

}  // namespace quorvane
