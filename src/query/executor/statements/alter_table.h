// Adds, drops and renames columns, for ALTER TABLE and for callers without SQL. Dependent objects are updated too:
// indexes, CHECK conditions, quantized copies. If one cannot be, the call fails before anything has changed.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "base/call_context.h"
#include "storage/table/database.h"

namespace quorvane {

class ExecutorContext;

void add_table_column(const TableRef&, Column, CallContext&);

/// Adds those of the wanted columns that a statement's table lacks. In a transaction too they exist at once.
void add_missing_columns(const TableRef&, const TableSchema& wanted, ExecutorContext&);

/// Drops the indexes over the columns with them. Refuses a column that a foreign key refers to, or that the CHECK of
/// one that stays reads.
void drop_table_columns(const TableRef&, std::span<const std::string> names, CallContext&);

/// Adds a column that holds a quantized copy of the vectors in `source`, and fills it.
void add_quantized_column(const TableRef&, Column, std::string_view source, CallContext&);

/// Drops a column, and refuses one that is no quantized copy of another.
void drop_quantized_column(const TableRef&, const std::string& name, CallContext&);

/// Returns what makes the column a quantized copy of another, or throws if it is none.
const VectorDerivation& registered_derivation(const TableSchema&, std::string_view name);

/// Refuses a column that a foreign key refers to.
void rename_table_column(const TableRef&, std::string_view from, std::string_view to, CallContext&);

}  // namespace quorvane
