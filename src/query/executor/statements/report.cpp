#include "query/executor/statements/report.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>

#include "data/coerce.h"

namespace quorvane {

void Report::add(std::initializer_list<std::variant<std::string_view, uint64_t, Value>> row) {
  for (const auto& cell : row) {
    if (const auto* text = std::get_if<std::string_view>(&cell))
      cells_.push_back(Value::string(std::string(*text)));
    else if (const auto* count = std::get_if<uint64_t>(&cell))
      cells_.push_back(Value::uint64(*count));
    else
      cells_.push_back(std::get<Value>(cell));
  }
}

ExecutionResult Report::finish() const {
  arrow::FieldVector fields;
  std::vector<ArrayPtr> columns;
  for (const auto& [name, type, nullable] : headings_) {
    columns.push_back(
        coerce(std::span(cells_).subspan(std::min(columns.size(), cells_.size())), {name, type}, headings_.size()));
    fields.push_back(arrow::field(name, columns.back()->type(), nullable));
  }
  return ExecutionResult::rows(arrow::RecordBatch::Make(arrow::schema(fields), columns.front()->length(), columns));
}

}  // namespace quorvane
