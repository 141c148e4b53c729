#include "query/planner/eager_aggregation.h"

#include <arrow/type.h>

#include <algorithm>

#include "query/expressions/branches.h"
#include "query/expressions/casts.h"
#include "query/expressions/row_kernel.h"

namespace quorvane {
namespace {

using enum AggregateKind;

bool can_split(const Aggregate& call, FunctionRef<bool(Slot)> is_early, bool is_padded, const SlotTable& slots) {
  if (call.kind == count_rows || call.kind == first) return true;
  // A padded row has no partial result, which is right for a NULL but not for COALESCE(x, 1).
  if (!is_early(call.column) || (is_padded && slots[call.column].expression)) return false;
  const bool is_numeric = is_number(kind_of(*slots[call.column].type));
  return call.kind == count || call.kind == minimum || call.kind == maximum ||
         (is_numeric && (call.kind == sum || call.kind == average));
}

class Splitter {
 public:
  Splitter(FunctionRef<bool(Slot)> is_early, bool is_padded, SlotTable& slots)
      : is_early_(is_early), is_padded_(is_padded), slots_(slots) {}

  SplitAggregates split(const std::vector<BoundAggregate>& aggregates) && {
    for (const BoundAggregate& aggregate : aggregates) split_.results.push_back(result_of(aggregate.call));
    return std::move(split_);
  }

 private:
  Slot add(std::vector<BoundAggregate>& list, const Aggregate& call) {
    const auto known = std::ranges::find(list, call, &BoundAggregate::call);
    return known != list.end() ? known->result : list.emplace_back(bind_call(call, slots_)).result;
  }

  Slot sum_of_partials(const Aggregate& call) { return add(split_.merged, {sum, add(split_.partial, call)}); }

  Slot result_of(const Aggregate& call) {
    if (call.kind == first && !is_early_(call.column)) return add(split_.merged, call);
    if (call.kind == first || call.kind == minimum || call.kind == maximum)
      return add(split_.merged, {call.kind, add(split_.partial, call), call.style});
    if (call.kind == count_rows && is_padded_) {
      const BoundPtr rows = make_coalesce({slots_.reading(add(split_.partial, call)), make_constant(Value::int64(1))});
      return add(split_.merged, {sum, slots_.computing(rows)});
    }
    if (call.kind == average || (call.kind == sum && call.style == AggregateStyle::expression))
      return from_sum_and_count(call);
    return sum_of_partials(call);
  }

  /// Integers stay exact until the end, and the count tells whether there were any values.
  Slot from_sum_and_count(const Aggregate& call) {
    const BoundPtr total = convert(slots_.reading(sum_of_partials({sum, call.column})), arrow::float64());
    const BoundPtr values = slots_.reading(sum_of_partials({count, call.column}));
    auto finish = [kind = call.kind, style = call.style](double total, int64_t values) -> std::optional<double> {
      if (values == 0) return style == AggregateStyle::item ? std::optional(0.0) : std::nullopt;
      return kind == average ? total / values : total;
    };
    return slots_.computing(make_call(arrow::float64(), {total, values}, row_kernel(finish)));
  }

  FunctionRef<bool(Slot)> is_early_;
  bool is_padded_;
  SlotTable& slots_;
  SplitAggregates split_;
};

}  // namespace

std::optional<SplitAggregates> split_aggregates(const std::vector<BoundAggregate>& aggregates,
                                                FunctionRef<bool(Slot)> is_early, bool is_padded, SlotTable& slots) {
  for (const BoundAggregate& aggregate : aggregates)
    if (!can_split(aggregate.call, is_early, is_padded, slots)) return std::nullopt;
  return Splitter(is_early, is_padded, slots).split(aggregates);
}

BoundAggregate bind_call(const Aggregate& call, SlotTable& slots) {
  if (call.kind == count_rows) return {call, slots.add({arrow::int64()})};
  return {call, slots.add({aggregate_type(call, slots[call.column].type), {call.column}})};
}

}  // namespace quorvane
