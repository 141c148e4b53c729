// The aggregate functions: what each takes and what it gives.
//
// All but `count_rows` and `first` pass over NULLs. Integers add up exactly and become doubles only
// at the end. NaN enters sums, but never a minimum or a maximum.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "base/arrow.h"

namespace quorvane {

enum class AggregateKind {
  count_rows,
  count,
  count_distinct,
  sum,
  average,
  minimum,
  maximum,
  percentile,    // Gives the value at the nearest rank, exactly.
  collect_list,  // Gives the values as texts in the order of their rows, with U+0000 between them.
  collect_set,   // Does the same, but with each value only where it first appears.
  group_concat,  // Gives the texts in the order of their rows, with the separator between them.
  first,         // Gives the value of the group's first row, NULL or not.
};

/// Matters to sums, averages, and the extremes of numbers.
enum class AggregateStyle {
  item,        // Sums and extremes keep the type of their input. Without values, sum and average are 0.
  expression,  // All four are Float64, and NULL without values.
};

struct Aggregate {
  AggregateKind kind = AggregateKind::count_rows;
  int column = 0;  // Has no meaning for `count_rows`.
  AggregateStyle style = AggregateStyle::item;
  double fraction = 0.5;        // Belongs to `percentile`, which clamps it to [0, 1].
  std::string separator = ",";  // Belongs to `group_concat`.

  bool operator==(const Aggregate&) const = default;
};

/// Returns the type of the result for an input of this type, which `count_rows` doesn't look at.
/// Throws "SUM requires numeric column" and its like if the aggregate can't take the input.
TypePtr aggregate_type(const Aggregate&, const TypePtr& input);

/// Returns for each row the aggregate of its run: of all its rows or, if `cumulative`, of those up to
/// the row itself. Runs lie one behind the other; `run_ends` has the row behind each. Works on the
/// calling thread, for counts, sums, averages and extremes. `values` may be null for `count_rows`.
ArrayPtr aggregate_runs(const Aggregate&, const ArrayPtr& values, std::span<const uint32_t> run_ends, bool cumulative);

}  // namespace quorvane
