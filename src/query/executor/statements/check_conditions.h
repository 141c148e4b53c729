// The conditions of CHECK constraints, which schemas hold as text.
#pragma once

#include <string>
#include <string_view>

#include "base/call_context.h"
#include "data/schema.h"
#include "storage/constraints/check.h"

namespace quorvane {

/// The CheckCompiler for SQL conditions, to be passed to `set_check_compiler`.
std::optional<RowCheck> compile_check(std::string_view condition, const TableSchema&, CallContext&);

/// Throws if the column has a CHECK that cannot be computed from a row of the table.
void require_usable_check(const Column&, const TableSchema&, CallContext&);

/// Tells whether the condition names the column. One that doesn't parse names none.
bool check_reads(std::string_view condition, std::string_view column);

/// Returns the condition with another name for a column, and all else as it was written.
std::string rename_in_check(const std::string& condition, std::string_view from, std::string_view to);

}  // namespace quorvane
