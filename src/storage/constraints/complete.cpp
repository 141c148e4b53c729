#include "storage/constraints/complete.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>

#include "base/error.h"
#include "base/sorted.h"
#include "data/array_writer.h"
#include "data/defaults.h"
#include "data/fit.h"
#include "storage/scan/scan.h"

namespace quorvane {
namespace {

BatchPtr with_column(const BatchPtr& rows, const std::string& name, const ArrayPtr& values) {
  auto field = arrow::field(name, values->type());
  int position = rows->schema()->GetFieldIndex(name);
  return take(position < 0 ? rows->AddColumn(rows->num_columns(), field, values)
                           : rows->SetColumn(position, field, values));
}

/// Returns the values with numbers in the place of their NULLs, and leaves the last one given in `number`.
ArrayPtr numbered(const arrow::Int64Array& given, const Column& column, int64_t& number) {
  std::vector<int64_t> brought;
  for (std::optional<int64_t> value : given)
    if (value > number) brought.push_back(*value);
  brought = sorted_without_repeats(std::move(brought));

  FixedWriter<int64_t> numbers(arrow::int64(), given.length());
  for (int64_t row = 0; row < given.length(); ++row) {
    if (given.IsValid(row)) {
      numbers[row] = given.Value(row);
      continue;
    }
    do {
      if (number == INT64_MAX)
        throw Error{ErrorKind::constraint, "AUTOINCREMENT column '", column.name, "' has no numbers left"};
    } while (std::ranges::binary_search(brought, ++number));
    numbers[row] = number;
  }
  return numbers.finish();
}

}  // namespace

BatchPtr with_defaults(BatchPtr rows, const TableSchema& schema, Instant now) {
  for (const Column& column : schema.columns)
    if (column.constraints.default_value && !rows->GetColumnByName(column.name))
      rows = with_column(rows, column.name, fit_repeated(default_value_of(column, now), rows->num_rows(), column));
  return rows;
}

int64_t highest_number(const Snapshot& snapshot, int column, Work& work) {
  SortKey highest_first{.column = column, .descending = true};
  std::vector<RowPlace> top =
      places_of(snapshot, top_rows(Scan(snapshot, {}, {}, work), std::span(&highest_first, 1), 1));
  Value highest = top.empty() ? Value() : snapshot.cell(top.front(), column);
  return highest.is_null() ? 0 : highest.as_int64();
}

Completed complete(BatchPtr rows, const TableSchema& schema, FunctionRef<int64_t(int)> highest_taken, Instant now) {
  Completed completed{with_defaults(std::move(rows), schema, now)};
  for (int position = 0; position < std::ssize(schema.columns); ++position) {
    const Column& column = schema.columns[position];
    if (!column.constraints.autoincrement || !is_integer(column.type)) continue;
    ArrayPtr given = completed.rows->GetColumnByName(column.name);
    given = given ? fit(given, column) : make_null_array(arrow::int64(), completed.rows->num_rows());
    if (given->null_count() == 0) continue;
    int64_t number = highest_taken(position);
    ArrayPtr numbers = numbered(static_cast<const arrow::Int64Array&>(*given), column, number);
    completed = {with_column(completed.rows, column.name, numbers), std::max(completed.last_number, number)};
  }
  return completed;
}

}  // namespace quorvane
