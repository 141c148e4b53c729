#include "query/operators/columns.h"

#include <arrow/array.h>
#include <arrow/buffer.h>
#include <arrow/compute/cast.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <bit>
#include <numeric>

#include "base/error.h"
#include "base/platform.h"
#include "base/prefetch.h"
#include "compute/aggregate_rules.h"
#include "data/array_writer.h"
#include "data/take_rows.h"
#include "data/text_column.h"

namespace quorvane {
namespace {

class ScratchBuffer final : private PoolVector<uint64_t>, public arrow::MutableBuffer {
 public:
  explicit ScratchBuffer(size_t words)
      : vector(words), MutableBuffer(reinterpret_cast<uint8_t*>(vector::data()), words * sizeof(uint64_t)) {}
};

bool is_time_like(const arrow::DataType& type) {
  return arrow::is_temporal(type.id()) || type.id() == arrow::Type::DURATION;
}

/// Returns the type of the numbers that a column's buffer holds.
TypePtr stored_type(const TypePtr& type) {
  if (!is_time_like(*type)) return type;
  return type->byte_width() == 4 ? arrow::int32() : arrow::int64();
}

QUORVANE_HOT_LOOP IntegerRange range_of(const int64_t* values, size_t count) {
  int64_t lowest = INT64_MAX, highest = INT64_MIN;
  for (size_t i = 0; i < count; ++i) {
    lowest = std::min(lowest, values[i]);
    highest = std::max(highest, values[i]);
  }
  return {lowest, highest};
}

QUORVANE_HOT_LOOP bool are_canonical(const double* values, size_t count) {
  uint64_t changed = 0;
  for (size_t i = 0; i < count; ++i)
    changed |= std::bit_cast<uint64_t>(values[i]) ^ std::bit_cast<uint64_t>(canonical_key(values[i]));
  return changed == 0;
}

}  // namespace

ArrayPtr row_numbers(int64_t rows) {
  FixedWriter<int64_t> numbers(arrow::int64(), rows);
  std::iota(numbers.data(), numbers.data() + rows, int64_t{0});
  return numbers.finish();
}

std::vector<int> all_positions(const arrow::Schema& schema) {
  std::vector<int> columns(schema.num_fields());
  std::iota(columns.begin(), columns.end(), 0);
  return columns;
}

std::vector<ArrayPtr> columns_at(const arrow::RecordBatch& batch, std::span<const int> positions) {
  std::vector<ArrayPtr> columns;
  for (int position : positions) columns.push_back(batch.column(position));
  return columns;
}

std::vector<TypePtr> types_at(const arrow::Schema& schema, std::span<const int> positions) {
  std::vector<TypePtr> types;
  for (int position : positions) types.push_back(schema.field(position)->type());
  return types;
}

ArrayPtr with_plain_nulls(const ArrayPtr& column) {
  if (column->type_id() == arrow::Type::NA) return make_null_array(arrow::int64(), column->length());
  if (column->type_id() != arrow::Type::DICTIONARY) return column;
  bool is_readable = is_text(*column->type()) || is_bytes(*column->type());
  bool may_stay = is_readable && column->data()->dictionary->GetNullCount() == 0;
  return may_stay ? column : with_plain_nulls(without_dictionary(column));
}

ArrayPtr with_canonical_floats(const ArrayPtr& column) {
  if (column->type_id() != arrow::Type::DOUBLE) return column;
  const double* values = column->data()->GetValues<double>(1);
  if (are_canonical(values, column->length())) return column;
  FixedWriter<double> canonical(column->type(), column->length());
  for (int64_t row = 0; row < column->length(); ++row) {
    canonical[row] = canonical_key(values[row]);
    if (column->IsNull(row)) canonical.set_null(row);
  }
  return canonical.finish();
}

PoolVector<uint32_t> valid_rows(const arrow::Array& column) {
  PoolVector<uint32_t> rows(column.length());
  size_t count = 0;
  for (int64_t row = 0; row < column.length(); ++row) {
    rows[count] = row;
    count += column.IsValid(row);
  }
  rows.resize(count);
  return rows;
}

ArrayPtr scatter_rows(const ArrayPtr& column, std::span<const uint32_t> places) {
  if (arrow::is_numeric(column->type_id()) && column->type()->byte_width() == 8 && column->null_count() == 0) {
    // Scattering reads the column once; gathering would fetch each of its cache lines for eight partitions.
    const auto* values = column->data()->GetValues<uint64_t>(1);
    auto scattered = std::make_shared<ScratchBuffer>(places.size());
    auto* out = scattered->mutable_data_as<uint64_t>();
    for (size_t row = 0; row < places.size(); ++row) {
      prefetch_ahead(out + places[row], kCacheLineBytes);
      out[places[row]] = values[row];
    }
    return make_array(column->type(), places.size(), std::move(scattered));
  }
  PoolVector<uint32_t> rows(places.size());
  for (size_t row = 0; row < rows.size(); ++row) rows[places[row]] = row;
  return take_rows(*column, rows);
}

IntegerRange integer_range(const arrow::Array& column, size_t rows) {
  const auto* values = column.data()->GetValues<int64_t>(1);
  if (column.null_count() == 0) return range_of(values, rows);
  IntegerRange range;
  for (size_t i = 0; i < rows; ++i)
    if (column.IsValid(i)) range = {std::min(range.lowest, values[i]), std::max(range.highest, values[i])};
  return range;
}

TypePtr widened_type(const TypePtr& type) {
  arrow::Type::type id = type->id();
  if (arrow::is_floating(id)) return arrow::float64();
  bool is_whole = arrow::is_integer(id) || id == arrow::Type::BOOL || id == arrow::Type::NA || is_time_like(*type);
  return is_whole && id != arrow::Type::UINT64 ? arrow::int64() : type;
}

ArrayPtr widened(const ArrayPtr& column) {
  TypePtr wide = widened_type(column->type());
  if (wide->id() == column->type_id()) return column;
  return take(arrow::compute::Cast(*take(column->View(stored_type(column->type()))), wide));
}

ArrayPtr narrowed(const ArrayPtr& column, const TypePtr& original) {
  if (original->id() == column->type_id()) return column;
  if (original->id() == arrow::Type::NA) return make_null_array(original, column->length());
  return take(take(arrow::compute::Cast(*column, stored_type(original)))->View(original));
}

}  // namespace quorvane
