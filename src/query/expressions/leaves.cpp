// The nodes without operands: columns, constants and the results of scalar subqueries.

#include <arrow/array.h>

#include <algorithm>
#include <nlohmann/json.hpp>

#include "base/assert.h"
#include "data/array_writer.h"
#include "data/take_rows.h"
#include "data/text_column.h"
#include "query/expressions/bound_expr.h"
#include "query/expressions/scope.h"

namespace quorvane {
namespace {

class ColumnLeaf final : public BoundExpr {
 public:
  ColumnLeaf(int number, const TypePtr& type) : BoundExpr(shown_type(type), {}), number_(number) {
    sole_text_column_ = kind_ == Kind::text ? number : kOtherColumns;
  }

  std::optional<int> column() const override { return number_; }

 private:
  ArrayPtr compute(const Block& block) const override {
    ArrayPtr values = block.scope.values(number_, block.rows);
    return kind_ == Kind::text ? values : without_dictionary(values);
  }

  int number_;
};

class Constant final : public BoundExpr {
 public:
  Constant(ArrayPtr value, Kind kind) : BoundExpr(shown_type(value->type()), {}), value_(std::move(value)) {
    kind_ = kind;
  }

  ArrayPtr constant() const override { return value_; }

  std::optional<Filter> as_filter() const override {
    bool is_true = value_->IsValid(0) && static_cast<const arrow::BooleanArray&>(*value_).Value(0);
    return Filter{.needs = is_true ? Filter::Needs::all : Filter::Needs::any};
  }

 private:
  ArrayPtr compute(const Block&) const override { return value_; }

  ArrayPtr value_;
};

class ScalarSubqueryLeaf final : public BoundExpr {
 public:
  ScalarSubqueryLeaf(std::shared_ptr<const SubqueryResult> subquery, const TypePtr& type)
      : BoundExpr(shown_type(type), {}), subquery_(std::move(subquery)) {}

 private:
  ArrayPtr compute(const Block&) const override {
    const ArrayPtr& values = subquery_->filled();
    return values->length() == 0 ? make_null_array(type(), 1) : without_dictionary(values->Slice(0, 1));
  }

  std::shared_ptr<const SubqueryResult> subquery_;
};

template <class T, class Read>
ArrayPtr fixed_array(TypePtr type, std::span<const Value> values, Read read) {
  FixedWriter<T> out(std::move(type), values.size());
  std::ranges::transform(values, out.data(), read);
  return out.finish();
}

ArrayPtr boolean_array(std::span<const Value> values) {
  BoolWriter out(values.size());
  for (size_t i = 0; i < values.size(); ++i) out.set(i, values[i].as_bool());
  return out.finish();
}

TextWriter written(std::span<const Value> values) {
  TextWriter out(values.size());
  for (const Value& value : values)
    out.add(value.kind() == ValueKind::json ? value.as_json().dump() : value.as_bytes());
  return out;
}

}  // namespace

BoundPtr make_column(int number, const TypePtr& type) {
  if (type->id() == arrow::Type::NA) return make_constant(Value());
  return std::make_shared<ColumnLeaf>(number, type);
}

Kind kind_of(const Value& value) {
  switch (value.kind()) {
    case ValueKind::null:
      return Kind::null;
    case ValueKind::boolean:
      return Kind::boolean;
    case ValueKind::string:
    case ValueKind::json:
      return Kind::text;
    case ValueKind::date:
      return Kind::date;
    case ValueKind::timestamp:
      return Kind::timestamp;
    case ValueKind::array:
      return Kind::other;
    case ValueKind::int8:
    case ValueKind::int16:
    case ValueKind::int32:
    case ValueKind::int64:
    case ValueKind::uint8:
    case ValueKind::uint16:
    case ValueKind::uint32:
    case ValueKind::uint64:
      return Kind::integer;
    case ValueKind::float32:
    case ValueKind::float64:
      return Kind::floating;
    case ValueKind::binary:
    case ValueKind::blob:
    case ValueKind::fixed_list:
      return Kind::bytes;
  }
  unreachable();
}

ArrayPtr literal_to_array(std::span<const Value> values) {
  QV_ASSERT(!values.empty());
  switch (kind_of(values[0])) {
    case Kind::null:
      return make_null_array(arrow::int64(), values.size());
    case Kind::boolean:
      return boolean_array(values);
    case Kind::integer:
      return fixed_array<int64_t>(arrow::int64(), values, &Value::as_int64);
    case Kind::floating:
      return fixed_array<double>(arrow::float64(), values, &Value::as_double);
    case Kind::text:
      return written(values).finish();
    case Kind::bytes:
      return written(values).finish_bytes();
    case Kind::date:
      return fixed_array<int32_t>(arrow::date32(), values, &Value::as_int64);
    case Kind::timestamp:
      return fixed_array<int64_t>(arrow::timestamp(arrow::TimeUnit::MICRO), values, &Value::as_int64);
    case Kind::other:
      break;
  }
  throw Error{ErrorKind::unsupported, "Array values not supported in expressions"};
}

BoundPtr make_constant(ArrayPtr value) {
  QV_ASSERT(value->length() == 1);
  value = without_dictionary(value);
  return std::make_shared<Constant>(value, kind_of(*value->type()));
}

BoundPtr make_constant(const Value& value) {
  return std::make_shared<Constant>(literal_to_array({&value, 1}), kind_of(value));
}

BoundPtr make_null(const TypePtr& type) { return make_constant(make_null_array(type, 1)); }

ArrayPtr constant_value(const BoundExpr& expression) {
  if (ArrayPtr value = expression.constant()) return value;
  if (!expression.is_uniform() || expression.needs_all_rows()) return nullptr;
  CallContext context;
  context.memory.limit = 0;
  try {
    return without_dictionary(expression.values({BatchScope(std::vector<ArrayPtr>{}), {0, 1}, context}));
  } catch (const Error&) {
    return nullptr;  // The error comes again if a row needs the value.
  }
}

BoundPtr fold_constants(BoundPtr node) {
  if (!std::ranges::all_of(node->operands(), [](const BoundPtr& operand) { return !!operand->constant(); }))
    return node;
  ArrayPtr value = constant_value(*node);
  return value ? make_constant(std::move(value)) : node;
}

const ArrayPtr& SubqueryResult::filled() const {
  if (!values) throw Error{ErrorKind::other, "The result of a subquery was read before the subquery ran"};
  return values;
}

BoundPtr make_scalar_subquery(std::shared_ptr<const SubqueryResult> subquery, const TypePtr& type) {
  return std::make_shared<ScalarSubqueryLeaf>(std::move(subquery), type);
}

}  // namespace quorvane
