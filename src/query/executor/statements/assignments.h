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
  /// A column of the row before the update: its position, or kIdColumn.
  struct OldCell {
    int column;
  };
  /// A column of the row that could not be inserted.
  struct ExcludedCell {
    int column;
  };

  int column;
  std::variant<Value, OldCell, ExcludedCell> source;  // A literal is already coerced to the column.
};

struct BoundAssignments {
  std::vector<Assignment> list;  // One for each column: the last assignment to it wins.
  /// A deferred error, to be thrown as soon as there is a row to update.
  std::optional<Error> refusal;
};

/// Throws if a column cannot be assigned or a literal cannot be coerced to it. `excluded` lists the columns that
/// EXCLUDED may name.
BoundAssignments bind_assignments(const sql::Assignments&, std::string_view table, const TableSchema&,
                                  const TargetColumns& excluded = {});

}  // namespace quorvane
