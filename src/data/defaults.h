// The default value of a column, for rows that omit it.
#pragma once

#include "base/call_context.h"
#include "data/schema.h"

namespace quorvane {

/// Returns the column's default, coerced to its type, or NULL if it has none.
Value default_value_of(const Column&, Instant now);

}  // namespace quorvane
