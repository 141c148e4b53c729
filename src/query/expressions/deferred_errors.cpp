#include "query/expressions/deferred_errors.h"

#include <arrow/array.h>

#include "data/array_writer.h"
#include "data/text_column.h"
#include "query/expressions/kernel.h"

namespace quorvane {

ArrayPtr note_of(const Error& error) {
  TextWriter note(1);
  note.add(concat(static_cast<char>('A' + static_cast<int>(error.kind())), error.what()));
  return note.finish();
}

NotedValues attempt(FunctionRef<ArrayPtr()> compute, const TypePtr& type) {
  try {
    return {compute(), make_null_array(arrow::utf8(), 1)};
  } catch (const Error& error) {
    if (error.kind() == ErrorKind::interrupted || error.kind() == ErrorKind::out_of_memory) throw;
    return {make_null_array(type, 1), note_of(error)};
  }
}

ArrayPtr values_or_error(const NotedValues& noted) {
  if (noted.notes->null_count() == noted.notes->length()) return noted.values;
  const TextColumn notes(*noted.notes);
  for (int64_t row = 0; row < noted.notes->length(); ++row)
    if (!notes.is_null(row)) throw Error{static_cast<ErrorKind>(notes[row].front() - 'A'), notes[row].substr(1)};
  return noted.values;
}

BoundPtr make_values_or_error(BoundPtr values, BoundPtr notes) {
  return make_call(values->type(), {values, std::move(notes)}, [](const Arguments& arguments) {
    return values_or_error({arguments.arrays[0], arguments.arrays[1]});
  });
}

}  // namespace quorvane
