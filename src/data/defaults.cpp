#include "data/defaults.h"

#include "data/calendar.h"
#include "data/coerce.h"

namespace quorvane {
namespace {

/// Returns the current time in the representation that suits a column of this type.
Value current_time(DefaultFunction function, ColumnType type, Instant now) {
  int64_t microseconds = now.time_since_epoch().count();
  int64_t seconds = divide_down(microseconds, kMicrosPerSecond);
  int32_t today = timestamp_to_date(microseconds);
  bool is_number = is_integer(type) || is_float(type);
  if (function == DefaultFunction::current_date) return is_number ? Value::int64(today) : Value::date(today);
  bool is_unix = function == DefaultFunction::unix_timestamp;
  if (is_number || (is_text(type) && is_unix)) return Value::int64(seconds);
  return Value::timestamp(is_text(type) || is_unix ? seconds * kMicrosPerSecond : microseconds);
}

/// A default is more lenient than an assignment: a number may stand for a boolean, and a point in time for a float.
Value as_meant_for(const Value& constant, ColumnType type) {
  if (type == ColumnType::boolean && constant.is_integer()) return Value::boolean(constant.as_int64() != 0);
  const bool is_time = constant.kind() == ValueKind::date || constant.kind() == ValueKind::timestamp;
  return is_float(type) && is_time ? Value::int64(constant.as_int64()) : constant;
}

}  // namespace

Value default_value_of(const Column& column, Instant now) {
  const std::optional<ColumnDefault>& given = column.constraints.default_value;
  if (!given) return {};
  if (const Value* constant = std::get_if<Value>(&*given)) return coerce(as_meant_for(*constant, column.type), column);
  return coerce(current_time(std::get<DefaultFunction>(*given), column.type, now), column);
}

}  // namespace quorvane
