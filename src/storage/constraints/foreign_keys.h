// Referential integrity, checked from both ends: a value must exist in the referenced table, and cannot be removed from
// there while it is in use. A foreign key refers to a table of the same database, possibly to its own table.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "storage/constraints/changed_table.h"

namespace quorvane {

/// A foreign key column and the column that it refers to.
struct Reference {
  TablePtr table;
  std::string column;
  std::string referenced_column;
};

/// Returns the columns that refer to the table. It reads the declared schemas only after a table was created or
/// dropped.
std::vector<Reference> references_to(Table&);

/// Returns the table, those that it refers to and those that refer to it: what a writer of it locks.
std::vector<TablePtr> related_tables(const TablePtr&);

// The checks throw an Error of the kind `constraint`. Their caller holds the locks of the related tables.

/// Checks both ends for one of some changes that are made together.
void check_foreign_keys(const ChangedTable&, std::span<const ChangedTable> all);

/// Checks that all rows of a table can go: no other table has any value in a column that refers to it.
void check_unreferenced(Table&);

/// Checks that no value in use is lost where all rows of a table are replaced.
void check_replacement(Table&, const Snapshot& before, const SnapshotPtr& after, CallContext&);

}  // namespace quorvane
