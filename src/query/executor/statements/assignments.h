// The SET of UPDATE and of ON CONFLICT DO UPDATE. A column is set to a literal or to another column.
#pragma once

#include <optional>
#include <variant>
#include <vector>

#include "base/error.h"
#include "data/schema.h"
#include "query/ast/statement.h"
#include "query/executor/statements/insert_columns.h"

namespace quorvane {

struct Assignment {
  /// Names a column of the row as it was, by its position or as kIdColumn.
  struct OldCell {
    int column;
  };
  /// Names a column of the row that could not be inserted.
  struct ExcludedCell {
    int column;
  };

  int column;
  std::variant<Value, OldCell, ExcludedCell> source;  // A literal is fitted to the column.
};

struct BoundAssignments {
  std::vector<Assignment> list;  // Has each column once: the last assignment to it counts.
  /// Is to be thrown as soon as there is a row to update.
  std::optional<Error> refusal;
};

/// Throws if a column cannot be assigned or a literal doesn't fit it. `excluded` has the columns that EXCLUDED may
/// name.
BoundAssignments bind_assignments(const sql::Assignments&, const TableSchema&, const TargetColumns& excluded = {});

}  // namespace quorvane
