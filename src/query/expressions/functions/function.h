// The registry of scalar functions: one table, with a file for each family. An entry gives the names, the allowed
// numbers of arguments, the messages for a wrong number and a wrong type, and how a call is bound. Most often that is
// `rows(lambda)`, which deduces the types from a function of one row.
#pragma once

#include <functional>
#include <limits>
#include <span>
#include <string>
#include <vector>

#include "base/function_ref.h"
#include "query/expressions/row_kernel.h"

namespace quorvane {

namespace sql {
struct Function;
struct SqlExpr;
}  // namespace sql

class FunctionCall;

using BindCall = std::function<BoundPtr(FunctionCall&)>;

inline constexpr size_t kAnyNumber = std::numeric_limits<size_t>::max();

struct ScalarFunction {
  std::vector<std::string_view> names;
  size_t fewest_arguments, most_arguments;
  std::string_view count_error, type_error;  // "{}" stands for the name that was called, in capitals.
  BindCall bind;
};

using FunctionFamily = std::vector<ScalarFunction>;

FunctionFamily text_functions();
FunctionFamily regexp_functions();
FunctionFamily json_text_functions();
FunctionFamily json_document_functions();
FunctionFamily array_functions();
FunctionFamily number_functions();
FunctionFamily date_functions();
FunctionFamily condition_functions();
FunctionFamily vector_functions();

/// Ignores ASCII case, and returns null for an unknown name.
const ScalarFunction* find_function(std::string_view name);

/// Returns all names, sorted.
std::vector<std::string> function_names();

using BindArgument = FunctionRef<BoundPtr(const sql::SqlExpr&)>;

/// Binds a call. It checks the number of arguments first, then each argument, then their types.
BoundPtr bind_call(const ScalarFunction&, const sql::Function&, BindArgument, const CallContext&);

/// A call that is being bound. Arguments are bound lazily, so one that the function never asks for is never checked.
class FunctionCall {
 public:
  FunctionCall(const ScalarFunction& function, const sql::Function& written, BindArgument bind,
               const CallContext& context)
      : function_(function), written_(written), bind_(bind), context_(context) {}

  size_t size() const;
  const sql::SqlExpr& written_argument(size_t) const;

  /// Binds the arguments up to this one and returns it; one that isn't given is NULL.
  BoundPtr argument(size_t);
  const std::vector<BoundPtr>& arguments();

  Instant now() const { return context_.now; }

  [[noreturn]] void refuse_count() const;
  [[noreturn]] void refuse_types() const;

 private:
  const ScalarFunction& function_;
  const sql::Function& written_;
  BindArgument bind_;
  const CallContext& context_;
  std::vector<BoundPtr> bound_;
};

/// The arguments that a parameter accepts. Every parameter accepts NULL.
enum class Parameter {
  text,  // Dates and timestamps are converted to text.
  integer,
  count,   // The argument is optional, and floats are truncated to integers.
  number,  // Integers become floats.
};

/// What happens to an argument that its parameter doesn't accept.
enum class WrongType { is_error, is_null, is_empty_text };

/// Converts the argument to the type of the parameter.
BoundPtr coerce_argument(FunctionCall&, size_t argument, Parameter, WrongType = WrongType::is_error);

/// Runs the kernel on the first arguments, one for each parameter.
BindCall bind_kernel(std::vector<Parameter>, WrongType, TypePtr result, Kernel);

template <class T>
constexpr Parameter parameter_for() {
  if constexpr (std::is_same_v<T, std::optional<int64_t>>)
    return Parameter::count;
  else if constexpr (std::is_same_v<T, int64_t>)
    return Parameter::integer;
  else if constexpr (std::is_same_v<T, double>)
    return Parameter::number;
  else if constexpr (std::is_same_v<T, Text> || std::is_same_v<T, std::optional<Text>>)
    return Parameter::text;
}

/// Binds calls to a function of one row, as row_kernel.h describes it.
template <class F>
BindCall rows(F function, WrongType wrong_type = WrongType::is_error) {
  using Described = RowFunctionOf<F>;
  auto parameters = []<class... P>(std::tuple<P...>*) { return std::vector{parameter_for<P>()...}; };
  return bind_kernel(parameters(static_cast<typename Described::Parameters*>(nullptr)), wrong_type,
                     Described::Writer::type(), row_kernel(std::move(function)));
}

/// The same for a named function, which can then be inlined into the loop over the rows.
template <auto kFunction>
BindCall rows(WrongType wrong_type = WrongType::is_error) {
  auto as_lambda = []<class Result, class... P>(Result (*)(P...)) {
    return [](P... cells) { return kFunction(cells...); };
  };
  return rows(as_lambda(kFunction), wrong_type);
}

}  // namespace quorvane
