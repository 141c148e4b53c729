#include "storage/constraints/defaults.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <ranges>

#include "base/error.h"
#include "base/numbers.h"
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

/// Returns the values of a numbered column as integers. A fraction is cut off, which leaves the next number unused.
std::shared_ptr<arrow::Int64Array> whole_numbers(const ArrayPtr& values) {
  if (values->type_id() == arrow::Type::INT64) return std::static_pointer_cast<arrow::Int64Array>(values);
  const auto& floats = static_cast<const arrow::DoubleArray&>(*values);
  FixedWriter<int64_t> numbers(arrow::int64(), floats.length());
  for (int64_t row = 0; row < floats.length(); ++row) {
    if (floats.IsNull(row))
      numbers.set_null(row);
    else
      numbers[row] = saturate<int64_t>(floats.Value(row));
  }
  return std::static_pointer_cast<arrow::Int64Array>(numbers.finish());
}

/// Replaces the NULLs with generated numbers, and leaves the last generated one in `number`.
template <class Array>
ArrayPtr numbered(const ArrayPtr& values, const Column& column, int64_t& number) {
  std::vector<int64_t> explicit_values;
  const auto& given = static_cast<const Array&>(*values);
  for (const auto whole = whole_numbers(values); std::optional<int64_t> value : *whole)
    if (value > number) explicit_values.push_back(*value);
  explicit_values = sorted_without_repeats(std::move(explicit_values));

  FixedWriter<typename Array::value_type> numbers(given.type(), given.length());
  for (int64_t row = 0; row < given.length(); ++row) {
    if (given.IsValid(row)) {
      numbers[row] = given.Value(row);
      continue;
    }
    do {
      if (number == INT64_MAX)
        throw Error{ErrorKind::constraint, "AUTOINCREMENT column '", column.name, "' has no numbers left"};
    } while (std::ranges::binary_search(explicit_values, ++number));
    numbers[row] = number;
  }
  return numbers.finish();
}

struct Maximum {
  std::optional<int64_t> number;
  uint32_t row = 0;
};

Maximum find_maximum(const SegmentView& view, int column, const TableSchema& schema, CallContext& context) {
  const auto values = whole_numbers(SegmentReader(schema, view, context).values(column, {0, view.segment->rows()}));
  Maximum maximum;
  for (uint32_t row = 0; std::optional<int64_t> number : *values) {
    if (number > maximum.number && !view.is_deleted(row)) maximum = {number, row};
    ++row;
  }
  return maximum;
}

std::optional<int64_t> highest_patched(const SegmentView& view, int column) {
  std::optional<int64_t> highest;
  const ColumnPatch* patches = view.column_patch(column);
  if (!patches) return highest;
  const auto values = whole_numbers(patches->values);
  for (size_t i = 0; i < patches->rows.size(); ++i)
    if (!view.is_deleted(patches->rows[i])) highest = std::max(highest, (*values)[i]);
  return highest;
}

/// Returns the maximum over the segment's live, unpatched rows, or a higher patched value. The stored maximum is cached
/// on the segment.
std::optional<int64_t> highest_stored(const SegmentView& view, int column, const TableSchema& schema,
                                      CallContext& context) {
  const auto& maximum =
      view.segment->derived<Maximum>(column, [&] { return find_maximum({view.segment}, column, schema, context); });
  bool is_gone = view.is_deleted(maximum.row) || (view.patches && view.patches->cell(column, maximum.row));
  return is_gone ? find_maximum(view, column, schema, context).number : maximum.number;
}

}  // namespace

BatchPtr with_defaults(BatchPtr rows, const TableSchema& schema, Instant now) {
  for (const Column& column : schema.columns)
    if (column.constraints.default_value && !rows->GetColumnByName(column.name))
      rows = with_column(rows, column.name, coerce_repeated(default_value_of(column, now), rows->num_rows(), column));
  return rows;
}

bool is_numbered(const Column& column) {
  return column.constraints.autoincrement && (is_integer(column.type) || is_float(column.type));
}

int64_t highest_number(const Snapshot& snapshot, int column, CallContext& context) {
  const bool has_integers = is_integer(snapshot.schema->columns[column].type);
  std::optional<int64_t> highest;
  for (const SegmentView& view : snapshot.segments | std::views::reverse) {
    highest = std::max(highest, highest_patched(view, column));
    if (const ZoneMap* zone = has_integers ? view.segment->zone(column) : nullptr; !zone || zone->max > highest)
      highest = std::max(highest, highest_stored(view, column, *snapshot.schema, context));
  }
  return highest.value_or(0);
}

FilledRows fill_defaults(BatchPtr rows, const TableSchema& schema, FunctionRef<int64_t(int)> highest_taken,
                         Instant now) {
  FilledRows filled{with_defaults(std::move(rows), schema, now)};
  for (int position = 0; position < std::ssize(schema.columns); ++position) {
    const Column& column = schema.columns[position];
    if (!is_numbered(column)) continue;
    ArrayPtr given = filled.rows->GetColumnByName(column.name);
    given = given ? coerce(given, column) : make_null_array(column.arrow_type(), filled.rows->num_rows());
    if (given->null_count() == 0) continue;
    int64_t number = highest_taken(position);
    ArrayPtr numbers =
        (is_float(column.type) ? numbered<arrow::DoubleArray> : numbered<arrow::Int64Array>)(given, column, number);
    filled = {with_column(filled.rows, column.name, numbers), std::max(filled.last_number, number)};
  }
  return filled;
}

}  // namespace quorvane
