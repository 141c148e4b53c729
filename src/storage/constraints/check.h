// NOT NULL, UNIQUE, PRIMARY KEY, CHECK, FOREIGN KEY and unique indexes, tested on the rows as they will be.
#pragma once

#include <functional>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "storage/constraints/changed_table.h"

namespace quorvane {

/// Throws the first violation, in the order above, as an Error of the kind `constraint`. The changes count as made
/// together. The caller holds the locks of the `related_tables`.
void check_constraints(std::span<const ChangedTable>);

/// The compiled condition of a CHECK constraint.
struct RowCheck {
  std::vector<int> columns;
  /// Takes rows with just these columns, and returns the first for which the condition is false.
  std::function<std::optional<int64_t>(const BatchPtr&)> first_violation;
};

/// Returns nothing for a condition that cannot be bound to the table; all rows then pass.
using CheckCompiler = std::optional<RowCheck> (*)(std::string_view condition, const TableSchema&, CallContext&);

/// Storage knows no SQL, so a program that writes tables sets this before its first write.
void set_check_compiler(CheckCompiler);

}  // namespace quorvane
