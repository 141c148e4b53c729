#include "query/executor/direct_read.h"

#include <arrow/type.h>

#include <cmath>

#include "base/numbers.h"
#include "storage/scan/read.h"

namespace quorvane {
namespace {

Accepted integers_compared_with(const Value& number, Comparator comparator) {
  if (!number.is_float()) return range_of(comparator, number.as_int64(), number.as_int64());
  const double bound = number.as_double();
  if (bound >= -0x1p63 && bound < 0x1p63) return range_of<int64_t>(comparator, std::ceil(bound), std::floor(bound));
  const bool is_upper_bound = comparator == Comparator::less || comparator == Comparator::less_or_equal;
  const bool all_pass = comparator != Comparator::equal && (is_upper_bound ? bound > 0 : bound < 0);
  return all_pass ? Accepted{AnyValue{}} : OneOf<int64_t>{};
}

Accepted floats_compared_with(const Value& number, Comparator comparator) {
  const double nearest = number.to_double();
  if (number.is_float() || exact_float(number.as_int64())) return range_of(comparator, nearest, nearest);
  const bool is_rounded_up = static_cast<__int128>(nearest) > number.as_int64();
  return is_rounded_up ? range_of(comparator, nearest, std::nextafter(nearest, -HUGE_VAL))
                       : range_of(comparator, std::nextafter(nearest, HUGE_VAL), nearest);
}

}  // namespace

std::optional<int> find_column(const TableSchema& schema, std::string_view name) {
  return name == kIdColumnName ? kIdColumn : schema.column_index_by_name(name);
}

std::optional<std::vector<int>> find_columns(const TableSchema& schema, const std::vector<std::string>* names) {
  if (!names) return all_columns(schema);
  std::vector<int> positions;
  for (const std::string& name : *names) {
    const std::optional<int> position = find_column(schema, name);
    if (!position) return std::nullopt;
    positions.push_back(*position);
  }
  return positions;
}

std::optional<ColumnPredicate> predicate_of(const ColumnComparison& comparison, const TableSchema& schema) {
  const auto& [name, comparator, constant] = comparison;
  const std::optional<int> column = find_column(schema, name);
  if (!column) return std::nullopt;
  const Kind kind = kind_of(*type_of_column(schema, *column));
  if (constant.is_string() != (kind == Kind::text)) return std::nullopt;
  if (kind == Kind::text) return {{*column, range_of(comparator, constant.as_bytes(), constant.as_bytes())}};
  if (kind == Kind::floating) return {{*column, floats_compared_with(constant, comparator)}};
  if (kind == Kind::integer || kind == Kind::boolean || is_temporal(kind))
    return {{*column, integers_compared_with(constant, comparator)}};
  return std::nullopt;
}

}  // namespace quorvane
