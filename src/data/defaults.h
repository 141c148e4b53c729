// What a cell holds when a row leaves its column out.
#pragma once

#include "base/call_context.h"
#include "data/schema.h"

namespace quorvane {

/// Returns the column's default as `fit` gives it, or NULL if it has none.
Value default_value_of(const Column&, Instant now);

}  // namespace quorvane
