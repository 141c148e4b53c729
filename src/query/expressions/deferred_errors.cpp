#include "query/expressions/deferred_errors.h"

#include <arrow/array.h>

#include "data/array_writer.h"
#include "data/text_column.h"
#include "query/expressions/kernel.h"

namespace quorvane {

ArrayPtr defer_error(const Error& error) {
  TextWriter encoded(1);
  encoded.add(concat(static_cast<char>('A' + static_cast<int>(error.kind())), error.what()));
  return encoded.finish();
}

FallibleValues attempt(FunctionRef<ArrayPtr()> compute, const TypePtr& type) {
  try {
    return {compute(), make_null_array(arrow::utf8(), 1)};
  } catch (const Error& error) {
    if (error.kind() == ErrorKind::interrupted || error.kind() == ErrorKind::out_of_memory) throw;
    return {make_null_array(type, 1), defer_error(error)};
  }
}

ArrayPtr values_or_error(const FallibleValues& fallible) {
  if (fallible.errors->null_count() == fallible.errors->length()) return fallible.values;
  const TextColumn errors(*fallible.errors);
  for (int64_t row = 0; row < fallible.errors->length(); ++row)
    if (!errors.is_null(row)) throw Error{static_cast<ErrorKind>(errors[row].front() - 'A'), errors[row].substr(1)};
  return fallible.values;
}

BoundPtr make_values_or_error(BoundPtr values, BoundPtr errors) {
  return make_call(values->type(), {values, std::move(errors)}, [](const Arguments& arguments) {
    return values_or_error({arguments.arrays[0], arguments.arrays[1]});
  });
}

}  // namespace quorvane
