#include "query/expressions/functions/function.h"

#include <map>

#include "base/error.h"
#include "query/ast/expression.h"
#include "query/expressions/branches.h"
#include "query/expressions/casts.h"
#include "query/expressions/predicate.h"
#include "query/expressions/spelled_constant.h"

namespace quorvane {
namespace {

const std::map<std::string, ScalarFunction>& function_table() {
  static const auto kTable = [] {
    std::map<std::string, ScalarFunction> table;
    for (auto family : {text_functions, regexp_functions, json_text_functions, json_document_functions, array_functions,
                        number_functions, date_functions, condition_functions, vector_functions})
      for (const ScalarFunction& function : family())
        for (std::string_view name : function.names) table.emplace(name, function);
    return table;
  }();
  return kTable;
}

std::string with_name(std::string_view message, std::string_view name) {
  return message.starts_with("{}") ? concat(ascii_upper(name), message.substr(2)) : std::string(message);
}

TypePtr type_of(Parameter parameter) {
  if (parameter == Parameter::text) return arrow::utf8();
  return parameter == Parameter::number ? arrow::float64() : arrow::int64();
}

bool takes(Parameter parameter, Kind kind) {
  if (kind == Kind::null) return true;
  if (parameter == Parameter::text) return kind == Kind::text || is_temporal(kind);
  return parameter == Parameter::integer ? kind == Kind::integer : is_number(kind);
}

}  // namespace

const ScalarFunction* find_function(std::string_view name) {
  auto found = function_table().find(ascii_upper(name));
  return found == function_table().end() ? nullptr : &found->second;
}

std::vector<std::string> function_names() {
  std::vector<std::string> names;
  for (const auto& [name, function] : function_table()) names.push_back(name);
  return names;
}

BoundPtr bind_call(const ScalarFunction& function, const sql::Function& written, BindArgument bind,
                   const CallContext& context) {
  FunctionCall call(function, written, bind, context);
  if (call.size() < function.fewest_arguments || call.size() > function.most_arguments) call.refuse_count();
  return function.bind(call);
}

size_t FunctionCall::size() const { return written_.args.size(); }

const sql::SqlExpr& FunctionCall::written_argument(size_t i) const { return *written_.args[i]; }

BoundPtr FunctionCall::argument(size_t i) {
  while (bound_.size() < std::min(i + 1, size())) bound_.push_back(bind_(written_argument(bound_.size())));
  return i < size() ? bound_[i] : make_constant(Value());
}

const std::vector<BoundPtr>& FunctionCall::arguments() {
  if (size() > 0) argument(size() - 1);
  return bound_;
}

[[gnu::noinline]] void FunctionCall::refuse_count() const {
  throw Error{ErrorKind::invalid_input, with_name(function_.count_error, written_.name)};
}

[[gnu::noinline]] void FunctionCall::refuse_types() const {
  throw Error{ErrorKind::invalid_data, with_name(function_.type_error, written_.name)};
}

[[gnu::noinline]] BoundPtr coerce_argument(FunctionCall& call, size_t i, Parameter parameter, WrongType wrong_type) {
  BoundPtr argument = parameter == Parameter::text ? as_spelled(call.argument(i)) : call.argument(i);
  if (takes(parameter, argument->kind())) return convert(std::move(argument), type_of(parameter));
  if (wrong_type == WrongType::is_error) call.refuse_types();
  if (wrong_type == WrongType::is_null) return make_null(type_of(parameter));
  return make_case({make_is_null(std::move(argument), true)}, {make_constant(Value::string(""))});
}

BindCall bind_kernel(std::vector<Parameter> parameters, WrongType wrong_type, TypePtr result, Kernel kernel) {
  return [=](FunctionCall& call) {
    call.argument(parameters.size() - 1);
    std::vector<BoundPtr> operands;
    for (size_t i = 0; i < parameters.size(); ++i)
      operands.push_back(coerce_argument(call, i, parameters[i], wrong_type));
    return make_call(result, std::move(operands), kernel);
  };
}

}  // namespace quorvane
