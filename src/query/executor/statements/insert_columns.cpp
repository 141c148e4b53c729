#include "query/executor/statements/insert_columns.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>

#include "base/error.h"
#include "data/coerce.h"
#include "data/defaults.h"

namespace quorvane {

TargetColumns target_columns(const std::optional<std::vector<std::string>>& names, const TableSchema& schema) {
  TargetColumns targets;
  if (!names) {
    for (const Column& column : schema.columns) targets.push_back(&column);
    return targets;
  }
  for (const std::string& name : *names) {
    std::optional<size_t> position = schema.column_index_by_name(name);
    if (!position) throw Error{ErrorKind::invalid_input, "INSERT target column '", name, "' does not exist"};
    if (std::ranges::count(targets, &schema.columns[*position]))
      throw Error{ErrorKind::invalid_input, "INSERT target column '", name, "' is specified more than once"};
    targets.push_back(&schema.columns[*position]);
  }
  return targets;
}

BatchPtr rows_of_values(const sql::ValueRows& values, const TargetColumns& targets, Instant now) {
  size_t width = targets.size();
  for (size_t row = 0; row < values.size(); ++row)
    if (size_t cells = values.row(row).size(); cells != width)
      throw Error{ErrorKind::invalid_input, "INSERT row ", row + 1,          " has ", cells,
                  " values but ",           width,         " target columns"};

  std::vector<Value> filled;
  if (!values.defaults.empty() || !values.spellings.empty()) filled = values.cells;
  for (uint32_t place : values.defaults) filled[place] = default_value_of(*targets[place % width], now);
  for (const auto& [place, text] : values.spellings)
    if (is_text(targets[place % width]->type)) filled[place] = Value::string(text);
  std::span<const Value> cells = filled.empty() ? values.cells : filled;

  std::vector<ArrayPtr> arrays;
  for (size_t i = 0; i < width; ++i) arrays.push_back(coerce(cells.subspan(i), *targets[i], width));
  return rows_of_arrays(std::move(arrays), static_cast<int64_t>(values.size()), targets);
}

BatchPtr rows_of_arrays(std::vector<ArrayPtr> arrays, int64_t rows, const TargetColumns& targets) {
  arrow::FieldVector fields;
  for (size_t i = 0; i < targets.size(); ++i) {
    arrays[i] = coerce(arrays[i], *targets[i]);
    fields.push_back(arrow::field(targets[i]->name, arrays[i]->type()));
  }
  return arrow::RecordBatch::Make(arrow::schema(std::move(fields)), rows, std::move(arrays));
}

BatchPtr without_ids(const BatchPtr& result) {
  std::vector<int> kept;
  for (int i = 0; i < result->num_columns(); ++i)
    if (result->column_name(i) != kIdColumnName) kept.push_back(i);
  return take(result->SelectColumns(kept));
}

}  // namespace quorvane
