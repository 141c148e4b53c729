// Adds, drops and renames columns, for ALTER TABLE and for callers without SQL. Dependent objects are updated too:
// indexes, CHECK conditions, quantized copies. If one cannot be, the call fails before anything has changed.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "base/call_context.h"
#include "storage/table/database.h"

namespace quorvane {

void add_table_column(const TableRef&, Column, CallContext&);

/// Drops the indexes over the columns with them. Refuses a column that a foreign key refers to, or that the CHECK of
/// one that stays reads.
void drop_table_columns(const TableRef&, std::span<const std::string> names, CallContext&);

/// Refuses a column that a foreign key refers to.
void rename_table_column(const TableRef&, std::string_view from, std::string_view to, CallContext&);

}  // namespace quorvane
