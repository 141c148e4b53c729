#include "storage/constraints/defaults.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <ranges>

#include "base/error.h"
#include "base/sorted.h"
#include "data/array_writer.h"
#include "data/coerce.h"
#include "data/defaults.h"
#include "storage/scan/segment_reader.h"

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

struct Peak {
  std::optional<int64_t> number;
  uint32_t row = 0;
};

Peak find_peak(const SegmentView& view, int column, const TableSchema& schema, CallContext& context) {
  ArrayPtr values = SegmentReader(schema, view, context).values(column, {0, view.segment->rows()});
  Peak peak;
  for (uint32_t row = 0; std::optional<int64_t> number : static_cast<const arrow::Int64Array&>(*values)) {
    if (number > peak.number && !view.is_deleted(row)) peak = {number, row};
    ++row;
  }
  return peak;
}

std::optional<int64_t> highest_staged(const SegmentView& view, int column) {
  std::optional<int64_t> highest;
  if (const StagedCells* staged = view.staged_cells(column))
    for (size_t i = 0; i < staged->rows.size(); ++i)
      if (!view.is_deleted(staged->rows[i]))
        highest = std::max(highest, static_cast<const arrow::Int64Array&>(*staged->values)[i]);
  return highest;
}

/// Returns a number of the segment that no row without a staged one exceeds. The stored peak hangs on the segment.
std::optional<int64_t> highest_stored(const SegmentView& view, int column, const TableSchema& schema,
                                      CallContext& context) {
  const auto& peak =
      view.segment->derived<Peak>(column, [&] { return find_peak({view.segment}, column, schema, context); });
  bool is_gone = view.is_deleted(peak.row) || (view.patches && view.patches->cell(column, peak.row));
  return is_gone ? find_peak(view, column, schema, context).number : peak.number;
}

}  // namespace

BatchPtr with_defaults(BatchPtr rows, const TableSchema& schema, Instant now) {
  for (const Column& column : schema.columns)
    if (column.constraints.default_value && !rows->GetColumnByName(column.name))
      rows = with_column(rows, column.name, fit_repeated(default_value_of(column, now), rows->num_rows(), column));
  return rows;
}

bool is_numbered(const Column& column) { return column.constraints.autoincrement && is_integer(column.type); }

int64_t highest_number(const Snapshot& snapshot, int column, CallContext& context) {
  std::optional<int64_t> highest;
  for (const SegmentView& view : snapshot.segments | std::views::reverse) {
    highest = std::max(highest, highest_staged(view, column));
    if (const ZoneMap* zone = view.segment->zone(column); !zone || zone->max > highest)
      highest = std::max(highest, highest_stored(view, column, *snapshot.schema, context));
  }
  return highest.value_or(0);
}

Completed complete(BatchPtr rows, const TableSchema& schema, FunctionRef<int64_t(int)> highest_taken, Instant now) {
  Completed completed{with_defaults(std::move(rows), schema, now)};
  for (int position = 0; position < std::ssize(schema.columns); ++position) {
    const Column& column = schema.columns[position];
    if (!is_numbered(column)) continue;
    ArrayPtr given = completed.rows->GetColumnByName(column.name);
    given = given ? coerce(given, column) : make_null_array(arrow::int64(), completed.rows->num_rows());
    if (given->null_count() == 0) continue;
    int64_t number = highest_taken(position);
    ArrayPtr numbers = numbered(static_cast<const arrow::Int64Array&>(*given), column, number);
    completed = {with_column(completed.rows, column.name, numbers), std::max(completed.last_number, number)};
  }
  return completed;
}

}  // namespace quorvane
