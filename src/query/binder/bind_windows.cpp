#include <algorithm>

#include "data/cell.h"
#include "query/ast/walk.h"
#include "query/binder/binder.h"
#include "query/expressions/casts.h"
#include "query/expressions/comparison.h"

namespace quorvane {
namespace {

constexpr uint64_t kDefaultTiles = 4;

bool is_cumulative(const sql::Window& window) {
  if (!window.frame) return false;
  if (window.frame->start.is<sql::UnboundedPreceding>() && window.frame->end.is<sql::CurrentRow>()) return true;
  std::string blanks(30, ' ');
  throw Error{ErrorKind::invalid_input,
              "Unsupported window frame for ",
              window.name,
              ": only the cumulative",
              blanks,
              "`ROWS BETWEEN UNBOUNDED PRECEDING AND CURRENT ROW` frame is",
              blanks,
              "implemented; a bounded frame would be silently ignored"};
}

uint64_t count_of(const BoundExpr& argument, std::string_view function) {
  ArrayPtr constant = argument.constant();
  Value count = constant ? value_from_array(*constant, 0) : Value();
  if (count.is_integer() && count.as_int64() >= 0) return count.as_uint64();
  throw Error{ErrorKind::invalid_input, function,
              " requires a constant whole number that is not negative as its count"};
}

}  // namespace

void for_each_input(WindowCall& call, FunctionRef<void(int&)> visit) {
  if (call.argument) visit(*call.argument);
  if (call.fallback) visit(*call.fallback);
  for (int& column : call.partition_by) visit(column);
  for (SortKey& key : call.order_by) visit(key.column);
}

Slot SelectBinder::bind_window(const sql::Window& window) {
  WindowCall call = window_call_named(window.name);
  call.cumulative |= is_cumulative(window);
  auto calls = [&](WindowFunction function) { return call.function == function; };
  auto argument = [&](size_t position) {
    return position < window.args.size() ? bind_value(*window.args[position], Clause::inside_window, Place::tested)
                                         : nullptr;
  };

  bool shifts = calls(Navigation::lag) || calls(Navigation::lead);
  BoundPtr value = std::holds_alternative<Ranking>(call.function) ? nullptr : argument(0);
  if (calls(Ranking::ntile)) call.count = window.args.empty() ? kDefaultTiles : count_of(*argument(0), window.name);
  if ((shifts || calls(Navigation::nth_value)) && window.args.size() > 1)
    call.count = count_of(*argument(1), window.name);
  if (BoundPtr fallback = shifts ? argument(2) : nullptr) {
    TypePtr type = common_type(std::vector{value, fallback});
    value = convert(value, type);
    call.fallback = slots().computing(convert(fallback, type));
  }
  if (value) call.argument = slots().computing(value);

  for (const sql::Name& name : window.partition_by)
    call.partition_by.push_back(slots().computing(bind_name(name, Clause::inside_window, Place::expression)));
  for (const sql::OrderByClause& key : window.order_by)
    call.order_by.push_back(bind_sort_key(key, Clause::inside_window));

  Slots inputs;
  for_each_input(call, [&](Slot slot) { inputs.push_back(slot); });
  TypePtr type = window_result_type(call.function, window.name, value ? value->type() : nullptr);
  Slot result = slots().add({std::move(type), std::move(inputs)});
  return select_->windows.emplace_back(std::move(call), result).result;
}

void SelectBinder::bind_row_number_limit(const std::pair<std::string, uint64_t>& limit) {
  for (const Item& item : items_) {
    auto* window = item.expr ? item.expr->as<sql::Window>() : nullptr;
    if (!window || window->name != "ROW_NUMBER" || !equals_ignoring_case(item.column.name, limit.first)) continue;
    BoundPtr most = make_constant(Value::int64(std::min<uint64_t>(limit.second, INT64_MAX)));
    select_->after_windows = {make_comparison(slots().reading(item.column.slot), Comparator::less_or_equal, most)};
    return;
  }
}

}  // namespace quorvane
