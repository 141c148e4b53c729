#include "query/operators/aggregate/aggregate.h"

#include <arrow/array.h>

#include "base/error.h"
#include "data/text_column.h"
#include "query/operators/aggregate/aggregate_states.h"
#include "query/operators/columns.h"

namespace quorvane {
namespace {

/// A column of nothing but NULLs counts as numeric.
bool is_number(const arrow::DataType& type) { return arrow::is_numeric(type.id()) || type.id() == arrow::Type::NA; }

Error needs_numbers(std::string_view function) {
  return Error{ErrorKind::invalid_data, function, " requires numeric column"};
}

TypePtr sum_type(const Aggregate& aggregate, const TypePtr& input) {
  if (aggregate.style == AggregateStyle::expression) return arrow::float64();
  const bool is_sum = aggregate.kind == AggregateKind::sum;
  if (!is_number(*input)) throw needs_numbers(is_sum ? "SUM" : "AVG");
  return is_sum ? widened_type(input) : arrow::float64();
}

TypePtr extreme_type(const Aggregate& aggregate, const TypePtr& input) {
  const bool has_order = is_text(*input) || is_bytes(*input) || is_number(*widened_type(input));
  if (aggregate.style == AggregateStyle::expression && (is_number(*input) || !has_order)) return arrow::float64();
  if (!has_order) throw needs_numbers(aggregate.kind == AggregateKind::minimum ? "MIN" : "MAX");
  return input;
}

}  // namespace

TypePtr aggregate_type(const Aggregate& aggregate, const TypePtr& input) {
  switch (aggregate.kind) {
    case AggregateKind::count_rows:
    case AggregateKind::count:
    case AggregateKind::count_distinct:
      return arrow::int64();
    case AggregateKind::sum:
    case AggregateKind::average:
      return sum_type(aggregate, plain_type(input));
    case AggregateKind::minimum:
    case AggregateKind::maximum:
      return extreme_type(aggregate, shown_type(input));
    case AggregateKind::percentile:
      return arrow::float64();
    case AggregateKind::group_concat:
      if (!is_text(*input)) throw Error{ErrorKind::invalid_data, "GROUP_CONCAT requires string"};
      [[fallthrough]];
    case AggregateKind::collect_list:
    case AggregateKind::collect_set:
      return arrow::utf8();
    case AggregateKind::first:
      break;
  }
  return shown_type(input);
}

ArrayPtr aggregate_partitions(const Aggregate& aggregate, const ArrayPtr& values,
                              std::span<const uint32_t> partition_ends, bool cumulative) {
  return make_states(aggregate, values ? values->type() : nullptr)
      ->finish_partitions(state_input(aggregate, values).get(), partition_ends, cumulative);
}

}  // namespace quorvane
