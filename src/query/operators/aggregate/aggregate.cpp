#include "query/operators/aggregate/aggregate.h"

#include <arrow/array.h>

#include <algorithm>

#include "base/assert.h"
#include "base/error.h"
#include "data/text_column.h"
#include "query/ast/expression.h"
#include "query/operators/aggregate/aggregate_states.h"
#include "query/operators/aggregate/group_values.h"
#include "query/operators/columns.h"

namespace quorvane {
namespace {

/// A column of nothing but NULLs counts as numeric.
bool is_number(const arrow::DataType& type) { return arrow::is_numeric(type.id()) || type.id() == arrow::Type::NA; }

Error needs_numbers(const Aggregate& aggregate) {
  return Error{ErrorKind::invalid_data, definition_of(aggregate.kind).name, " requires numeric column"};
}

TypePtr always_int64(const Aggregate&, const TypePtr&) { return arrow::int64(); }
TypePtr always_float64(const Aggregate&, const TypePtr&) { return arrow::float64(); }
TypePtr always_text(const Aggregate&, const TypePtr&) { return arrow::utf8(); }
TypePtr same_as_input(const Aggregate&, const TypePtr& input) { return shown_type(input); }

/// Inside an expression, an input that isn't numeric gives NULL. A Boolean is refused there too, since SUM(x > 9) is
/// meant as a count.
TypePtr average_type(const Aggregate& aggregate, const TypePtr& input) {
  const bool is_lenient = aggregate.style == AggregateStyle::expression && input->id() != arrow::Type::BOOL;
  if (!is_lenient && !is_number(*plain_type(input))) throw needs_numbers(aggregate);
  return arrow::float64();
}

TypePtr sum_type(const Aggregate& aggregate, const TypePtr& input) {
  const TypePtr as_float = average_type(aggregate, input);
  return aggregate.style == AggregateStyle::item ? widened_type(plain_type(input)) : as_float;
}

TypePtr extreme_type(const Aggregate& aggregate, const TypePtr& encoded) {
  const TypePtr input = shown_type(encoded);
  const bool has_order = is_text(*input) || is_bytes(*input) || is_number(*widened_type(input));
  if (aggregate.style == AggregateStyle::expression && (is_number(*input) || !has_order)) return arrow::float64();
  if (!has_order) throw needs_numbers(aggregate);
  return input;
}

TypePtr concatenation_type(const Aggregate&, const TypePtr& input) {
  if (!is_text(*input)) throw Error{ErrorKind::invalid_data, "GROUP_CONCAT requires string"};
  return arrow::utf8();
}

using enum AggregateKind;

// clang-format off
constexpr AggregateDefinition kAggregates[] = {
    {.name = "", .kind = count_rows, .result_type = always_int64, .make_states = count_states,
     .reads = StateInput::rows, .follows_from_tally = true, .may_be_null = false},
    {.name = "COUNT", .kind = count, .result_type = always_int64, .make_states = count_states,
     .reads = StateInput::validity, .follows_from_tally = true, .may_be_null = false},
    {.name = "SUM", .kind = sum, .result_type = sum_type, .make_states = sum_states,
     .follows_from_tally = true, .depends_on_style = true, .may_be_null = false},
    {.name = "AVG", .kind = average, .result_type = average_type, .make_states = average_states,
     .follows_from_tally = true, .depends_on_style = true, .may_be_null = false},
    {.name = "MIN", .kind = minimum, .result_type = extreme_type, .make_states = minimum_states,
     .reads = StateInput::ordered, .follows_from_tally = true, .depends_on_style = true},
    {.name = "MAX", .kind = maximum, .result_type = extreme_type, .make_states = maximum_states,
     .reads = StateInput::ordered, .follows_from_tally = true, .depends_on_style = true},
    {.name = sql::kCountDistinct, .kind = count_distinct, .result_type = always_int64,
     .make_values = make_distinct_counts, .may_be_null = false},
    {.name = "PERCENTILE_APPROX", .kind = percentile, .result_type = always_float64, .make_values = make_value_lists},
    {.name = "COLLECT_LIST", .kind = collect_list, .result_type = always_text, .make_values = make_value_lists},
    {.name = "COLLECT_SET", .kind = collect_set, .result_type = always_text, .make_values = make_value_lists},
    {.name = "GROUP_CONCAT", .kind = group_concat, .result_type = concatenation_type, .make_values = make_value_lists},
    {.name = "LISTAGG", .kind = group_concat, .result_type = concatenation_type, .make_values = make_value_lists},
    {.name = "", .kind = first, .result_type = same_as_input},
};
// clang-format on

}  // namespace

const AggregateDefinition& definition_of(AggregateKind kind) {
  const auto* found = std::ranges::find(kAggregates, kind, &AggregateDefinition::kind);
  QV_ASSERT(found != std::end(kAggregates));
  return *found;
}

const AggregateDefinition* find_aggregate_definition(std::string_view name) {
  for (const AggregateDefinition& definition : kAggregates)
    if (!name.empty() && equals_ignoring_case(definition.name, name)) return &definition;
  return nullptr;
}

TypePtr aggregate_type(const Aggregate& aggregate, const TypePtr& input) {
  return definition_of(aggregate.kind).result_type(aggregate, input);
}

ArrayPtr aggregate_partitions(const Aggregate& aggregate, const ArrayPtr& values,
                              std::span<const uint32_t> partition_ends, bool cumulative) {
  return make_states(aggregate, values ? values->type() : nullptr)
      ->finish_partitions(state_input(aggregate, values).get(), partition_ends, cumulative);
}

}  // namespace quorvane
