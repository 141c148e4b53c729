// An open transaction's write set for one table. The changes are applied to a private snapshot, which the
// transaction's queries read. Apart from that, only the ids of the written rows are kept.
#pragma once

#include <optional>
#include <set>
#include <vector>

#include "base/call_context.h"
#include "storage/table/table.h"

namespace quorvane {

/// Returns the snapshot with the columns that `newest` has behind its own, all NULL.
SnapshotPtr with_added_columns(const SnapshotPtr&, const TableSchema& newest, CallContext&);

class PendingTable {
 public:
  /// The state at a savepoint.
  struct Mark {
    SnapshotPtr view;
    // How many entries of each list are valid. Those behind them were rolled back.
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

  /// Fills in defaults, coerces the change, whose ids name live rows, and applies it to the view. After an error
  /// nothing has changed. Constraints are not checked.
  void change(ChangeSet, CallContext&);

  /// Returns the rows with their defaults and with AUTOINCREMENT numbers, which it reserves.
  BatchPtr with_defaults(BatchPtr rows, CallContext&);

  /// Gives base and view the columns that the table has gained.
  void add_columns(const TableSchema& newest, CallContext&);

  const Mark& mark() const { return now_; }
  void roll_back_to(Mark mark) { now_ = std::move(mark); }

  /// Returns the ascending ids of the rows of the base that were updated or deleted.
  RowIds written_ids() const;

  /// Returns one change that leads from the base to the view. Its inserts have the columns that any statement gave.
  ChangeSet net_change(CallContext&) const;

  /// Throws if the table was truncated and others may have been given the transaction's AUTOINCREMENT numbers since.
  /// They cannot be reassigned as ids are, because the transaction may have stored them elsewhere.
  void check_numbers(const Snapshot& now, CallContext&) const;

  /// Records that the inserted rows may have reached the table, so that their ids are not given back.
  void keep_ids() { kept_ids_ = now_.inserted; }

 private:
  struct Cell {
    int column;
    RowId id;
    auto operator<=>(const Cell&) const = default;
  };

  /// The range of AUTOINCREMENT numbers that this transaction reserved last.
  struct Reservation {
    int64_t after = 0, last = 0;
    uint64_t incarnation = 0;  // A new incarnation of the table voids the reservation.
  };

  /// Tells whether nobody has reserved numbers since this transaction did.
  bool holds_last_reservation() const;

  void remember_vectors(const ChangeSet&);
  ArrayPtr values_of(int column, const RowIds&, CallContext&) const;
  RowIds next_ids(size_t count);
  bool is_inserted(RowId) const;

  TablePtr table_;
  SnapshotPtr base_;
  Mark now_;
  RowIds ids_;  // Ascending. Those behind the inserted ones were rolled back and are used again.
  std::vector<Cell> updated_;
  RowIds deleted_;
  /// The original values for quantized columns. Reading them back from the view would quantize them twice.
  std::vector<std::pair<Cell, Value>> vectors_;
  std::set<int> given_columns_;
  size_t kept_ids_ = 0;
  Reservation numbers_;
  int64_t lowest_number_ = INT64_MAX;  // The lowest AUTOINCREMENT number that was assigned.
  std::optional<uint64_t> incarnation_of_first_number_;
};

}  // namespace quorvane
