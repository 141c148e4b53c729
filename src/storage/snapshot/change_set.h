// The inserts, updates and deletes that a statement, a Python call or a transaction requests for one table.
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

/// Sets one column of some rows. The ids may come in any order; if one repeats, its last value wins.
struct Updates {
  RowIds ids;
  int column = 0;
  std::variant<ArrayPtr, Value> values;  // One value for each id, or one for all.
};

/// The members take effect in the order in which they are declared. Ids that name no live row are skipped.
struct ChangeSet {
  /// The table's columns followed by the new ones, or null if the schema stays as it is.
  SchemaPtr schema = nullptr;
  /// The rows to insert, or null. Columns are matched by name: missing ones are NULL, unknown ones are added to the
  /// table, and `_id` is ignored.
  BatchPtr inserts = nullptr;
  /// The ascending ids of the inserted rows, from `Table::take_ids`. If empty, the writer takes them.
  RowIds insert_ids = {};
  std::vector<Updates> updates = {};
  RowIds deletes = {};

  bool names_rows() const { return !updates.empty() || !deletes.empty(); }
};

struct Applied {
  RowIds inserted;
  uint64_t matched = 0;  // Counts the live rows that the updates name, whether a value changes or not.
  uint64_t deleted = 0;
  bool changed = false;  // If false, nothing was written and the epoch stays.
};

/// Coerces a change to its table: `inserts` gets exactly the columns of the schema, every value gets its column's type,
/// and quantized copies follow their sources. `schema` is set if columns are new or a vector column gets its dimension.
/// Throws if a value cannot be coerced or a quantized copy is written directly.
ChangeSet coerce_change(ChangeSet, const TableSchema&);

/// Tells whether a change has the form that `coerce_change` gives it, and an id for each inserted row.
bool is_coerced(const ChangeSet&, const TableSchema&);

/// Removes from a coerced change the ids that name no live row, and all updates if none changes a value. Returns the
/// counts of matched and deleted rows.
Applied drop_noop_rows(ChangeSet&, const Snapshot& now);

/// Returns the schema with the columns and dimensions that a coerced change adds to it.
SchemaPtr schema_after(const SchemaPtr&, const ChangeSet&);

}  // namespace quorvane
