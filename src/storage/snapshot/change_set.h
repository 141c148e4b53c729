// What a statement, a Python call or a transaction wants of one table, and what came of it.
#pragma once

#include <cstdint>
#include <variant>
#include <vector>

#include "base/arrow.h"
#include "data/row_id.h"
#include "data/schema.h"
#include "data/value.h"

namespace quorvane {

struct Snapshot;

/// Sets one column of some rows. The ids may come in any order; where one repeats, its last value counts.
struct Updates {
  RowIds ids;
  int column = 0;
  std::variant<ArrayPtr, Value> values;  // One value for each id, or one for all.
};

/// Takes effect in the order of its members. Ids that name no live row are passed over.
struct ChangeSet {
  /// Holds the table's columns and further ones behind them, or is null if none are added.
  SchemaPtr schema = nullptr;
  /// Names its columns, in any order, or is null. Columns left out are NULL, unknown ones are added to the table,
  /// and `_id` is ignored.
  BatchPtr inserts = nullptr;
  /// Holds the ascending ids of the inserted rows, from `Table::take_ids`. If it is empty, the writer takes them.
  RowIds insert_ids = {};
  std::vector<Updates> updates = {};
  RowIds deletes = {};

  bool names_rows() const { return !updates.empty() || !deletes.empty(); }
};

struct Applied {
  RowIds inserted;
  uint64_t matched = 0;  // Counts the live rows that the updates name, whether a value changes or not.
  uint64_t deleted = 0;
  bool changed = false;  // Is false if the table stays as it was. Then nothing is written and no epoch moves.
};

/// Returns the change as its table wants it: `inserts` has exactly the columns of the schema, every value has its
/// column's type, and quantized copies follow their sources. `schema` is set if columns are new or a vector column
/// gets its dimension. Throws if a value doesn't fit or a quantized copy is written directly.
ChangeSet coerce_change(ChangeSet, const TableSchema&);

/// Takes out of a conformed change what names no live row, and its updates if no value would change. It returns the
/// counts of matched and deleted rows.
Applied narrow(ChangeSet&, const Snapshot& now);

/// Returns the schema with the columns and dimensions that a conformed change adds to it.
SchemaPtr schema_after(const SchemaPtr&, const ChangeSet&);

}  // namespace quorvane
