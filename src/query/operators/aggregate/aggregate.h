// The aggregate functions, with their input and result types.
//
// All but `count_rows` and `first` skip NULLs. Integers add up exactly and become doubles only at the end. NaN enters
// sums, but never a minimum or a maximum.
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
  percentile,    // The exact value at the nearest rank.
  collect_list,  // The values as texts in row order, with U+0000 between them.
  collect_set,   // The same without repeated values.
  group_concat,  // The texts in row order, with the separator between them.
  first,         // The value of the group's first row, NULL or not.
};

/// Where the aggregate stands in the query. This changes the result of sums, averages and numeric extremes.
enum class AggregateStyle {
  item,        // Sums and extremes keep the type of their input. Without values, sum and average are 0.
  expression,  // All four are Float64, and NULL without values.
};

struct Aggregate {
  AggregateKind kind = AggregateKind::count_rows;
  int column = 0;  // Unused by `count_rows`.
  AggregateStyle style = AggregateStyle::item;
  double fraction = 0.5;        // For `percentile`, which clamps it to [0, 1].
  std::string separator = ",";  // For `group_concat`.

  bool operator==(const Aggregate&) const = default;
};

/// Returns the result type for an input of this type, which `count_rows` ignores.
/// Throws "SUM requires numeric column" or the like if the aggregate can't take the input.
TypePtr aggregate_type(const Aggregate&, const TypePtr& input);

/// Computes a window aggregate: for each row, the aggregate of its whole partition or, if `cumulative`, of the
/// partition up to that row. Partitions are consecutive, and `partition_ends` has the row after each. Runs on the
/// calling thread, for counts, sums, averages and extremes. `values` may be null for `count_rows`.
ArrayPtr aggregate_partitions(const Aggregate&, const ArrayPtr& values, std::span<const uint32_t> partition_ends,
                              bool cumulative);

}  // namespace quorvane
