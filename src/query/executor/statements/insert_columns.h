// Maps the rows of an INSERT to their target columns.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/arrow.h"
#include "base/call_context.h"
#include "data/schema.h"
#include "query/ast/statement.h"

namespace quorvane {

using TargetColumns = std::vector<const Column*>;

/// Returns the named columns, or all without a list. Throws if one doesn't exist or is named twice.
TargetColumns target_columns(const std::optional<std::vector<std::string>>& names, const TableSchema&);

/// Returns the rows of VALUES under the names of their columns, every cell coerced and every DEFAULT filled in.
BatchPtr rows_of_values(const sql::ValueRows&, const TargetColumns&, Instant now);

/// Does the same for one array for each column.
BatchPtr rows_of_arrays(std::vector<ArrayPtr>, int64_t rows, const TargetColumns&);

/// Returns a query's result without its columns named `_id`.
BatchPtr without_ids(const BatchPtr&);

}  // namespace quorvane
