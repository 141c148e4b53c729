// Loads a file into a table, wholly or not at all. Columns go by name, and `_id` and quantized copies are ignored.
#pragma once

#include <string>

#include "files/input/file_request.h"
#include "query/session/executor_context.h"

namespace quorvane {

/// Creates the table with the columns and rows of a file, whose format follows from its extension as it does for COPY.
/// A file without rows gives an empty table.
void create_table_from_file(const TableRef&, const std::string& path, FileOptions, CallContext&);

}  // namespace quorvane
