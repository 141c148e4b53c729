#include "storage/scan/threshold.h"

#include <cmath>

#include "base/assert.h"
#include "storage/format/segment.h"

namespace quorvane {
namespace {

/// A descending key passes the opposite of a range, which lets NaN pass too: it sorts above all numbers.
template <class T>
ColumnPredicate sorting_before(T value, SortKey key, Ties ties) {
  const Bound<T> high{std::move(value), (ties == Ties::fail) != key.descending};
  return {key.column, Range<T>{std::nullopt, high}, key.descending, key.nulls_first};
}

ColumnPredicate sorting_before_nan(SortKey key, Ties ties) {
  const bool excludes_nan = (ties == Ties::fail) != key.descending;
  return {key.column, excludes_nan ? Accepted{Range<double>{}} : AnyValue{}, key.descending, key.nulls_first};
}

template <class T>
T first_number(const Chunk& chunk) {
  T number;
  chunk.read({0, 1}, &number);
  return number;
}

}  // namespace

bool has_thresholds(const TableSchema& schema, int column) {
  return column == kIdColumn ||
         (schema.columns[column].type != ColumnType::blob && !is_vector(schema.columns[column].type));
}

ColumnPredicate threshold_of(const ArrayPtr& value, SortKey key, Ties ties) {
  const Chunk chunk(value);
  if (chunk.is_null(0)) return {key.column, AnyValue{}, key.nulls_first, ties == Ties::pass};
  switch (chunk.layout().physical) {
    case PhysicalType::boolean: {
      uint64_t bit;
      chunk.read_booleans({0, 1}, &bit);
      return sorting_before(static_cast<int64_t>(bit), key, ties);
    }
    case PhysicalType::int64:
      return sorting_before(first_number<int64_t>(chunk), key, ties);
    case PhysicalType::float64: {
      const auto number = first_number<double>(chunk);
      return std::isnan(number) ? sorting_before_nan(key, ties) : sorting_before(number, key, ties);
    }
    case PhysicalType::bytes:
      return sorting_before(std::string(chunk.text(0)), key, ties);
    case PhysicalType::vector:
      break;
  }
  unreachable();
}

}  // namespace quorvane
