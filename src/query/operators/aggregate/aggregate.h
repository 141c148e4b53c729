// The aggregate functions, with their input and result types.
//
// All but `count_rows` and `first` skip NULLs. Integers add up exactly and become doubles only at the end. NaN enters
// sums, but never a minimum or a maximum.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>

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

class AggregateStates;
class GroupValues;
struct StatesRequest;

/// What the states of an aggregate read of their input.
enum class StateInput {
  rows,      // Only their number.
  validity,  // Whether a value is NULL.
  numbers,
  ordered,  // Numbers, or anything else that has an order.
};

/// A line of the table of aggregates, which the binder, GROUP BY and OVER all read.
struct AggregateDefinition {
  std::string_view name;  // Empty if SQL has no name for it.
  AggregateKind kind;
  TypePtr (*result_type)(const Aggregate&, const TypePtr& input);
  /// Set if a state of fixed size is enough for each group. Such an aggregate also works with OVER.
  std::unique_ptr<AggregateStates> (*make_states)(const StatesRequest&) = nullptr;
  StateInput reads = StateInput::numbers;
  /// Set instead if the aggregate needs all values of a group. Aggregates with the same function share them.
  std::unique_ptr<GroupValues> (*make_values)(const TypePtr& input, bool has_one_group) = nullptr;
  bool follows_from_tally = false;  // Count, sum and extremes give the result, so a table scan can compute it.
  bool depends_on_style = false;
  bool may_be_null = true;  // As a select item.
};

const AggregateDefinition& definition_of(AggregateKind);

/// Finds an aggregate by its name, whatever its ASCII case, or returns null.
const AggregateDefinition* find_aggregate_definition(std::string_view name);

/// Returns the result type for an input of this type, which `count_rows` ignores.
/// Throws "SUM requires numeric column" or the like if the aggregate can't take the input.
TypePtr aggregate_type(const Aggregate&, const TypePtr& input);

/// Computes a window aggregate: for each row, the aggregate of its whole partition or, if `cumulative`, of the
/// partition up to that row. Partitions are consecutive, and `partition_ends` has the row after each. Runs on the
/// calling thread, for an aggregate with states. `values` may be null for `count_rows`.
ArrayPtr aggregate_partitions(const Aggregate&, const ArrayPtr& values, std::span<const uint32_t> partition_ends,
                              bool cumulative);

}  // namespace quorvane
