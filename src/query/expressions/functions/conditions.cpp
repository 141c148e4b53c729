// Functions that choose among their arguments, and SQL variables.

#include "base/error.h"
#include "query/ast/expression.h"
#include "query/expressions/branches.h"
#include "query/expressions/casts.h"
#include "query/expressions/comparison.h"
#include "query/expressions/evaluate.h"
#include "query/expressions/functions/function.h"
#include "query/expressions/predicate.h"
#include "query/expressions/variables.h"

namespace quorvane {
namespace {

BoundPtr bind_if(FunctionCall& call) {
  const std::vector<BoundPtr>& arguments = call.arguments();
  return make_case({make_cast(arguments[0], DataType::boolean)}, {arguments[1], arguments[2]});
}

BoundPtr bind_nvl2(FunctionCall& call) {
  const std::vector<BoundPtr>& arguments = call.arguments();
  return make_case({make_is_null(arguments[0], true)}, {arguments[1], arguments[2]});
}

BoundPtr bind_ifnull(FunctionCall& call) {
  Kind value = call.argument(0)->kind(), replacement = call.argument(1)->kind();
  const bool has_untyped_null = value == Kind::null || replacement == Kind::null;
  if (value != replacement && !has_untyped_null && !(is_number(value) && is_number(replacement))) call.refuse_types();
  return make_coalesce(call.arguments());
}

template <class T>
std::optional<T> unless_equal(T value, std::optional<T> other) {
  return value == other ? std::nullopt : std::optional(value);
}

BoundPtr bind_nullif(FunctionCall& call) {
  auto is_integer = [&](size_t i) {
    return call.argument(i)->kind() == Kind::integer || call.argument(i)->kind() == Kind::null;
  };
  if (is_integer(1) && is_integer(0))
    return make_call(arrow::int64(), call.arguments(), row_kernel(unless_equal<int64_t>));
  static const BindCall kOfTexts = rows<unless_equal<Text>>();
  return kOfTexts(call);
}

/// Binds DECODE. A candidate that can't be compared with the subject matches nothing; text is not parsed as a number.
BoundPtr bind_decode(FunctionCall& call) {
  const std::vector<BoundPtr>& arguments = call.arguments();
  std::vector<BoundPtr> candidates, results;
  for (size_t i = 1; i + 1 < arguments.size(); i += 2) {
    bool comparable = can_compare(arguments[0]->kind(), arguments[i]->kind());
    candidates.push_back(comparable ? arguments[i] : make_constant(Value()));
    results.push_back(arguments[i + 1]);
  }
  if (arguments.size() % 2 == 0) results.push_back(arguments.back());
  return make_simple_case(arguments[0], std::move(candidates), std::move(results));
}

std::string variable_name(const arrow::Array& names) {
  if (!is_text(*names.type()) || names.IsNull(0))
    throw Error{ErrorKind::invalid_input, "GETVARIABLE argument must be a string"};
  return std::string(TextColumn(names)[0]);
}

Value value_of_variable(std::string_view name) { return lookup_session_variable(name).value_or(Value()); }

/// Returns a type that holds the value of every variable.
TypePtr type_of_any_variable() {
  std::vector<BoundPtr> values;
  for (const auto& [name, value] : thread_variables())
    if (!value.is_null()) values.push_back(make_constant(value));
  auto is_like_first = [&](const BoundPtr& value) {
    return value->kind() == values[0]->kind() || (is_number(value->kind()) && is_number(values[0]->kind()));
  };
  return std::ranges::all_of(values, is_like_first) ? common_type(values) : arrow::utf8();
}

/// Gives every row the variable that the first row names. Types are settled before that name is known.
class VariableOfFirstRow final : public BoundExpr {
 public:
  explicit VariableOfFirstRow(BoundPtr name) : BoundExpr(type_of_any_variable(), {std::move(name)}) {
    needs_all_rows_ = true;
    sole_text_column_ = kNoColumn;
  }

  ArrayPtr total(const Block& all) const override {
    const std::string name = variable_name(*operands()[0]->values(all.with(all.rows.slice(0, 1))));
    const BorrowedVariables borrowed(variables_);
    return convert(make_constant(value_of_variable(name))->constant(), type());
  }

 private:
  ArrayPtr compute(const Block& block) const override { return block.totals->at(this); }

  const SqlVariables variables_ = thread_variables();
};

BoundPtr bind_getvariable(FunctionCall& call) {
  if (const auto* bare_word = call.written_argument(0).as<sql::Column>())
    return make_constant(value_of_variable(bare_word->name.text()));
  if (ArrayPtr name = constant_value(*call.argument(0))) return make_constant(value_of_variable(variable_name(*name)));
  return std::make_shared<VariableOfFirstRow>(call.argument(0));
}

}  // namespace

FunctionFamily condition_functions() {
  // clang-format off
  return {
      {{"IF"}, 3, 3, "IF requires 3 arguments", "", bind_if},
      {{"NVL", "IFNULL", "ISNULL"}, 2, 2, "{} requires exactly 2 arguments", "IFNULL/NVL argument types must match",
       bind_ifnull},
      {{"NVL2"}, 3, 3, "NVL2 requires 3 arguments", "", bind_nvl2},
      {{"NULLIF"}, 2, 2, "NULLIF requires 2 arguments", "NULLIF type mismatch", bind_nullif},
      {{"COALESCE"}, 1, kAnyNumber, "COALESCE requires at least one argument", "",
       [](FunctionCall& call) { return make_coalesce(call.arguments()); }},
      {{"DECODE"}, 3, kAnyNumber, "DECODE requires 3+ arguments", "", bind_decode},
      {{"GETVARIABLE"}, 1, 1, "GETVARIABLE requires exactly one argument", "", bind_getvariable},
  };
  // clang-format on
}

}  // namespace quorvane
