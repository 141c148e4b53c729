// Window functions: a value for each row, computed from the rows of its partition in a given order.
//
// Partition keys are equal as group keys are. Rows that are equal in all sort keys are peers, and keep their input
// order. A cumulative frame ends at the row itself (ROWS, not RANGE), so peers get different values.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <variant>
#include <vector>

#include "base/arrow.h"
#include "base/call_context.h"
#include "data/sort_key.h"
#include "query/operators/aggregate/aggregate.h"

namespace quorvane {

enum class Ranking { row_number, rank, dense_rank, ntile, percent_rank, cume_dist };

/// The functions that give a row the value of another row.
enum class Navigation { lag, lead, first_value, last_value, nth_value };

using WindowFunction = std::variant<Ranking, Navigation, AggregateKind>;

struct WindowCall {
  WindowFunction function = Ranking::row_number;
  std::optional<int> argument = {};  // Absent for the six rankings and for COUNT(*).
  std::optional<int> fallback = {};  // What LAG and LEAD give beyond the partition. It has the argument's type.
  uint64_t count = 1;                // The buckets of NTILE, the offset of LAG and LEAD, the n of NTH_VALUE.
  bool cumulative = false;           // The frame ends at the row. SUM with sort keys is cumulative without it.
  std::vector<int> partition_by = {};
  std::vector<SortKey> order_by = {};
};

/// Starts a call of the function with this name, whatever its ASCII case, or throws "Unsupported window function: {}".
WindowCall window_call_named(std::string_view);

/// Returns the type of the function's values. `argument` is null where there is none. Throws, under the given name, if
/// the function needs an argument, and also if it needs one of another type.
TypePtr window_result_type(WindowFunction, std::string_view name, const TypePtr& argument);

/// Returns one column for each call, with a value for each row of the batch, in its order. The batch
/// holds no dictionary. Calls with the same keys share one sort.
std::vector<ArrayPtr> compute_windows(const BatchPtr&, std::span<const WindowCall>, CallContext&);

}  // namespace quorvane
