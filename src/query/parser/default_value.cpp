// Constant folding of DEFAULT expressions, which happens while their statement is parsed.
#include <cmath>

#include "base/assert.h"
#include "base/numbers.h"
#include "data/text.h"
#include "query/ast/forms.h"
#include "query/ast/print.h"
#include "query/parser/errors.h"
#include "query/parser/grammar.h"

namespace quorvane::sql {
namespace {

bool is_int64(const Value& value) { return value.kind() == ValueKind::int64; }

Value checked_integer(__int128 number) {
  if (number != static_cast<int64_t>(number)) throw parse_error("DEFAULT expression overflows");
  return Value::int64(static_cast<int64_t>(number));
}

Value checked_float(double number) {
  if (!std::isfinite(number)) throw parse_error("DEFAULT expression overflows");
  return Value::float64(number);
}

Value negate(const Value& value) {
  if (is_int64(value)) return checked_integer(-__int128{value.as_int64()});
  if (value.is_float()) return Value::float64(-value.as_double());
  throw parse_error("DEFAULT unary minus requires numeric literal, got " + debug_text(value));
}

Value apply(const Value& left, BinaryOperator op, const Value& right) {
  if (!left.is_number() || !right.is_number()) throw parse_error("DEFAULT binary expression requires numeric operands");
  const bool are_integers = is_int64(left) && is_int64(right);
  const auto compute = [&](auto operation) {
    if (are_integers) return checked_integer(operation(__int128{left.as_int64()}, right.as_int64()));
    return checked_float(operation(left.to_double(), right.to_double()));
  };
  switch (op) {
    case BinaryOperator::Add:
      return compute(std::plus{});
    case BinaryOperator::Sub:
      return compute(std::minus{});
    case BinaryOperator::Mul:
      return compute(std::multiplies{});
    case BinaryOperator::Div:
      if (right.to_double() == 0) throw parse_error("DEFAULT expression division by zero");
      return checked_float(left.to_double() / right.to_double());
    case BinaryOperator::Mod:
      if (!are_integers) throw parse_error("DEFAULT modulo requires integer operands");
      if (right.as_int64() == 0) throw parse_error("DEFAULT expression modulo by zero");
      return checked_integer(__int128{left.as_int64()} % right.as_int64());
    case BinaryOperator::Eq:
    case BinaryOperator::NotEq:
    case BinaryOperator::Lt:
    case BinaryOperator::Le:
    case BinaryOperator::Gt:
    case BinaryOperator::Ge:
    case BinaryOperator::And:
    case BinaryOperator::Or:
      throw parse_error("DEFAULT expression only supports arithmetic operators");
  }
  unreachable();
}

Value fold_chain(const BinaryOp& chain) {
  Value result = fold_default_expr(*chain.first);
  for (const auto& [op, operand] : chain.rest) result = apply(result, op, fold_default_expr(*operand));
  return result;
}

int64_t read_timestamp(const Value& text, decltype(&parse_timestamp_literal) parse = parse_timestamp_literal) {
  const auto micros = parse(text.as_bytes());
  if (!micros) throw parse_error("Invalid DEFAULT DATE literal");
  return *micros;
}

Value absolute(const Value& value) {
  if (is_int64(value)) return value.as_int64() < 0 ? negate(value) : value;
  if (value.is_float()) return Value::float64(std::fabs(value.as_double()));
  throw parse_error("ABS() in DEFAULT requires numeric argument");
}

Value unix_timestamp(const Value& value) {
  if (!value.is_string()) throw parse_error("UNIX_TIMESTAMP() in DEFAULT requires a string argument");
  return Value::int64(read_timestamp(value) / kMicrosPerSecond);
}

Value call(std::string_view written_name, const std::vector<Value>& arguments) {
  const std::string name = ascii_upper(written_name);
  if (name == "CONCAT") {
    std::string text;
    for (const Value& argument : arguments) text += cell_to_text(argument);
    return Value::string(std::move(text));
  }
  if (arguments.size() == 1) {
    if (name == "ABS") return absolute(arguments[0]);
    if (name == "LOWER" || name == "LCASE") return Value::string(ascii_lower(cell_to_text(arguments[0])));
    if (name == "UPPER" || name == "UCASE") return Value::string(ascii_upper(cell_to_text(arguments[0])));
    if (name == "UNIX_TIMESTAMP") return unix_timestamp(arguments[0]);
  }
  throw parse_error(concat("Unsupported function '", written_name, "' in DEFAULT expression"));
}

Value fold_call(const Function& function) {
  std::vector<Value> arguments;
  for (const ExprPtr& argument : function.args) arguments.push_back(fold_default_expr(*argument));
  return call(function.name, arguments);
}

/// Returns an integer, or the days or microseconds that a date or timestamp counts.
std::optional<int64_t> as_count(const Value& value) {
  if (is_int64(value) || value.kind() == ValueKind::date || value.kind() == ValueKind::timestamp)
    return value.as_int64();
  return std::nullopt;
}

Value cast_to_boolean(const Value& value) {
  if (value.kind() == ValueKind::boolean) return value;
  if (!value.is_string()) return Value::boolean(as_count(value).value_or(0) != 0);
  const std::string word = ascii_lower(value.as_bytes());
  return Value::boolean(word == "1" || word == "t" || word == "yes" || word == "true");
}

Value cast_to_integer(const Value& value) {
  const auto number = value.is_string() ? parse_number<int64_t>(value.as_bytes()) : as_count(value);
  if (!number) throw parse_error("Invalid DEFAULT integer cast");
  return Value::int64(*number);
}

Value cast_to_float(const Value& value) {
  if (value.is_number()) return Value::float64(value.to_double());
  const auto number = value.is_string() ? parse_number<double>(value.as_bytes()) : std::nullopt;
  if (!number) throw parse_error("Invalid DEFAULT float cast");
  return Value::float64(*number);
}

Value cast_to_timestamp(const Value& value) {
  if (value.is_string()) return Value::timestamp(read_timestamp(value));
  const bool is_date = value.kind() == ValueKind::date;
  const auto micros = is_date ? date_to_timestamp(static_cast<int32_t>(value.as_int64())) : as_count(value);
  if (!micros) throw parse_error("Invalid DEFAULT TIMESTAMP cast");
  return Value::timestamp(*micros);
}

Value cast_to_date(const Value& value) {
  if (value.is_string()) return Value::date(timestamp_to_date(read_timestamp(value, parse_local_timestamp)));
  if (value.kind() == ValueKind::timestamp) return Value::date(timestamp_to_date(value.as_int64()));
  const auto days = as_count(value);
  if (!days || !std::in_range<int32_t>(*days)) throw parse_error("Invalid DEFAULT DATE cast");
  return Value::date(static_cast<int32_t>(*days));
}

Value cast(const Value& value, DataType type) {
  if (type == DataType::boolean) return cast_to_boolean(value);
  if (type >= DataType::int8 && type <= DataType::uint64) return cast_to_integer(value);
  if (type == DataType::float32 || type == DataType::float64) return cast_to_float(value);
  if (type == DataType::string) return Value::string(cell_to_text(value));
  if (type == DataType::timestamp) return cast_to_timestamp(value);
  if (type == DataType::date) return cast_to_date(value);
  throw parse_error(concat("Unsupported DEFAULT cast target: ", traits(type).sql_name));
}

[[noreturn]] void refuse(const SqlExpr& expr) {
  if (const auto* column = expr.as<Column>()) {
    throw parse_error(concat("DEFAULT expression cannot reference column '", column->name.text(), "'"));
  }
  if (subquery_of(expr)) throw parse_error("DEFAULT expression cannot contain subqueries");
  throw parse_error("Unsupported DEFAULT expression; only row-independent constant expressions are allowed");
}

}  // namespace

Value fold_default_expr(const SqlExpr& whole) {
  const SqlExpr& expr = without_parens(whole);
  if (const auto* literal = expr.as<Literal>()) return literal->value;
  if (const auto* chain = expr.as<BinaryOp>()) return fold_chain(*chain);
  if (const auto* function = expr.as<Function>()) return fold_call(*function);
  if (const auto* conversion = expr.as<Cast>())
    return cast(fold_default_expr(*conversion->expr), conversion->data_type);
  const auto* unary = expr.as<UnaryOp>();
  if (unary && unary->op == UnaryOperator::Minus) return negate(fold_default_expr(*unary->expr));
  refuse(expr);
}

}  // namespace quorvane::sql
