#include "query/planner/null_rejection.h"

#include <arrow/array.h>

#include <algorithm>

#include "base/stack.h"
#include "data/array_writer.h"
#include "data/cell.h"
#include "query/expressions/comparison.h"
#include "query/expressions/deferred_errors.h"
#include "query/expressions/evaluate.h"
#include "query/expressions/logic.h"

namespace quorvane {
namespace {

class NullScope final : public Scope {
 public:
  explicit NullScope(const SlotTable& slots) : slots_(slots) {}

  ArrayPtr values(int slot, const RowSelection& rows) const override {
    return make_null_array(slots_[slot].type, rows.count);
  }

 private:
  const SlotTable& slots_;
};

/// Returns what the expression gives for every padded row, if that is one value.
std::optional<Value> value_when_padded(const BoundExpr& expr, FunctionRef<bool(Slot)> is_padded, const SlotTable& slots,
                                       CallContext& context) {
  if (expr.is_volatile() || expr.needs_all_rows() || !std::ranges::all_of(columns_read(expr), is_padded))
    return std::nullopt;
  const auto [value, error] = attempt([&] { return evaluate(expr, NullScope(slots), {0, 1}, context); }, expr.type());
  return error->IsNull(0) ? std::optional(value_from_array(*value, 0)) : std::nullopt;
}

}  // namespace

bool expr_is_null_rejecting(const BoundPtr& condition, FunctionRef<bool(Slot)> is_padded, const SlotTable& slots,
                            CallContext& context) {
  check_stack_room();
  if (const auto value = value_when_padded(*condition, is_padded, slots, context))
    return value->is_null() || !value->as_bool();

  auto rejects = [&](const BoundPtr& part) { return expr_is_null_rejecting(part, is_padded, slots, context); };
  if (const auto all = conjuncts(condition); all.size() > 1) return std::ranges::any_of(all, rejects);
  if (const auto any = disjuncts(condition); any.size() > 1) return std::ranges::all_of(any, rejects);
  return is_comparison(*condition) && std::ranges::any_of(condition->operands(), [&](const BoundPtr& operand) {
           const auto value = value_when_padded(*operand, is_padded, slots, context);
           return value && value->is_null();
         });
}

}  // namespace quorvane
