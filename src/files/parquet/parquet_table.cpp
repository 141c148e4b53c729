#include "files/parquet/parquet_table.h"

#include <arrow/array.h>

#include <algorithm>
#include <numeric>
#include <ranges>

#include "base/parallel.h"
#include "data/array_writer.h"
#include "data/take_rows.h"
#include "data/text_column.h"
#include "files/input/text_values.h"
#include "files/parquet/parquet_source.h"
#include "files/parquet/parquet_values.h"

namespace quorvane {
namespace {

// Skipping row groups. Each test is written so that a bound of NaN rules out nothing.

template <class T>
bool may_accept(const Range<T>& range, T min, T max) {
  return !(range.low && (range.low->open ? max <= range.low->value : max < range.low->value)) &&
         !(range.high && (range.high->open ? min >= range.high->value : min > range.high->value));
}

template <class T>
bool may_accept(const OneOf<T>& list, T min, T max) {
  return std::ranges::any_of(list.values, [&](T value) { return !(value < min) && !(value > max); });
}

template <class T>
bool may_accept(const Accepted& accepted, T min, T max) {
  if (const auto* range = std::get_if<Range<T>>(&accepted)) return may_accept(*range, min, max);
  const auto* list = std::get_if<OneOf<T>>(&accepted);
  return !list || may_accept(*list, min, max);
}

bool exceeds_int64(const Value& value) { return value.is_unsigned() && value.as_int64() < 0; }

bool may_pass(const Filter& filter, FunctionRef<std::optional<std::pair<Value, Value>>(int column)> bounds_of) {
  auto test_may_pass = [&](const ColumnPredicate& test) {
    const auto bounds = test.negated || test.null_passes ? std::nullopt : bounds_of(test.column);
    if (!bounds || exceeds_int64(bounds->second)) return true;
    const auto& [min, max] = *bounds;
    return min.is_float() ? may_accept(test.accepted, min.as_double(), max.as_double())
                          : may_accept(test.accepted, min.as_int64(), max.as_int64());
  };
  auto part_may_pass = [&](const Filter& part) { return may_pass(part, bounds_of); };
  if (filter.needs == Filter::Needs::all)
    return std::ranges::all_of(filter.tests, test_may_pass) && std::ranges::all_of(filter.parts, part_may_pass);
  return std::ranges::any_of(filter.tests, test_may_pass) || std::ranges::any_of(filter.parts, part_may_pass);
}

// Comparisons

/// Returns the first field of that name if it holds floats.
std::optional<int> find_float_field(const arrow::Schema& schema, std::string_view name) {
  const auto found = std::ranges::find(schema.fields(), name, &arrow::Field::name);
  if (found == schema.fields().end()) return std::nullopt;
  const arrow::Type::type id = (*found)->type()->id();
  return id == arrow::Type::FLOAT || id == arrow::Type::DOUBLE ? std::optional<int>(found - schema.fields().begin())
                                                               : std::nullopt;
}

/// Calls visit(row, value) for the values of a Float32 or Float64 array that aren't NULL.
template <class Visit>
void for_each_float(const arrow::Array& array, Visit visit) {
  auto over = [&](const auto* values) {
    for (int64_t row = 0, rows = array.length(), nulls = array.null_count(); row < rows; ++row)
      if (nulls == 0 || array.IsValid(row)) visit(row, double{values[row]});
  };
  if (array.type_id() == arrow::Type::FLOAT) return over(array.data()->GetValues<float>(1));
  over(array.data()->GetValues<double>(1));
}

/// Returns the rows that the option `filter` keeps.
std::vector<uint32_t> compare_column_with_number(const arrow::Array& array, const NumericComparison& comparison) {
  const bool is_narrow = array.type_id() == arrow::Type::FLOAT;
  std::vector<uint32_t> rows;
  for_each_float(array, [&](uint32_t row, double value) {
    if (is_narrow ? comparison.holds_with_tolerance(value) : comparison.holds_in_total_order(value))
      rows.push_back(row);
  });
  return rows;
}

ArrayPtr unconverted(size_t, const ArrayPtr& values, int64_t) { return values; }

class ParquetTable final : public FileTable {
 public:
  ParquetTable(const FileRequest& request, const ParquetMessages& messages, CallContext& context)
      : source_(request.path, messages), row_limit_(std::max<uint64_t>(request.row_limit, 1)) {
    const arrow::Schema& stored = source_.schema();
    filter_ = parse_numeric_comparison(find_option(request.options, {"filter"}).value_or(""), stored.field_names());
    filter_field_ = filter_ ? find_float_field(stored, filter_->column) : std::nullopt;
    fields_ = selected_fields(find_option(request.options, {"columns"}).value_or(""));

    arrow::FieldVector fields;
    for (int field : fields_) {
      const Column& column = columns_.emplace_back(column_for(field, request, context));
      fields.push_back(arrow::field(column.name, column.arrow_type()));
    }
    schema_ = arrow::schema(std::move(fields));
  }

  size_t morsels() const override { return columns_.empty() ? 0 : source_.groups(); }

  MorselReader scan(FileScan scan, CallContext& context) const override {
    return [this, scan = std::move(scan), &context](size_t group, Emit emit) {
      if (may_pass(scan.hint, [&](int column) { return source_.bounds(group, fields_[column]); }))
        read(group, scan.columns, emit, context);
    };
  }

 private:
  std::vector<int> selected_fields(std::string_view option) {
    std::vector<std::string> paths;
    for (const auto& path : std::views::split(option, '\x1F'))
      if (!path.empty()) paths.emplace_back(path.begin(), path.end());
    std::vector<int> fields = source_.select_paths(paths);
    if (!fields.empty()) return fields;
    fields.resize(source_.schema().num_fields());
    std::iota(fields.begin(), fields.end(), 0);
    return fields;
  }

  Column column_for(int position, const FileRequest& request, CallContext& context) const {
    const arrow::Field& field = *source_.schema().field(position);
    if (const Column* target = request.target_column(field.name())) return *target;
    if (field.type()->id() == arrow::Type::UINT64 && has_huge_integer(position, context))
      return {field.name(), ColumnType::string};
    return request.target ? parquet_column_of_import(field) : parquet_column_of_query(field);
  }

  /// Reads only the row groups that have no statistics.
  bool has_huge_integer(int field, CallContext& context) const {
    std::atomic<bool> found = false;
    auto examine = [&](std::vector<ArrayPtr> arrays) {
      for (const std::optional<uint64_t> number : static_cast<const arrow::UInt64Array&>(*arrays.front()))
        if (number > uint64_t{INT64_MAX}) found = true;
      return !found;
    };
    parallel_for(context, source_.groups(), [&](size_t group) {
      if (const auto bounds = source_.bounds(group, field); !bounds)
        source_.read(group, {field}, kMorselRows, &unconverted, examine, context);
      else if (exceeds_int64(bounds->second))
        found = true;
    });
    return found;
  }

  void read(size_t group, const std::vector<int>& columns, Emit emit, CallContext& context) const {
    std::vector<int> fields;
    for (int column : columns) fields.push_back(fields_[column]);
    // Some column is decoded in any case, so that rows which the footer merely claims never reach a query.
    if (filter_field_ || fields.empty()) fields.push_back(filter_field_.value_or(fields_.front()));

    auto convert = [&](size_t i, const ArrayPtr& values, int64_t first_row) {
      return i < columns.size() ? convert_column(values, columns_[columns[i]], first_row) : values;
    };
    const ArrowSchemaPtr schema = schema_of(columns);
    auto emit_rows = [&](std::vector<ArrayPtr> arrays) {
      const ArrayPtr last = arrays.back();
      arrays.resize(columns.size());
      const BatchPtr batch = make_batch(schema, last->length(), std::move(arrays));
      if (!filter_field_) return emit(batch);
      const std::vector<uint32_t> kept = compare_column_with_number(*last, *filter_);
      return kept.empty() || emit(take_rows(*batch, kept, context));
    };
    source_.read(group, fields, batch_rows(columns), convert, emit_rows, context);
  }

  /// Keeps batches of long vectors from becoming huge.
  int64_t batch_rows(const std::vector<int>& columns) const {
    constexpr uint64_t kMostValues = 4 << 20;
    uint64_t values_per_row = 1;
    for (int column : columns) values_per_row += std::max(columns_[column].dimension, 1u);
    return std::clamp<uint64_t>(kMostValues / values_per_row, 1, std::min<uint64_t>(row_limit_, kMorselRows));
  }

  ArrayPtr convert_column(const ArrayPtr& values, const Column& column, int64_t first_row) const {
    ArrayPtr converted = convert_parquet_values(values, column);
    if (!is_text(*converted->type())) return converted;
    // Expressions work on all entries of a dictionary, so an invalid one must go even if no row of this batch names it.
    if (const auto& entries = converted->data()->dictionary) {
      if (!find_invalid_utf8(*arrow::MakeArray(entries))) return converted;
      converted = without_dictionary(converted);
    }
    if (const auto row = find_invalid_utf8(*converted))
      refuse_invalid_utf8(source_.path(), first_row + *row + 1, column.name);
    return converted;
  }

  ParquetSource source_;
  const uint64_t row_limit_;
  std::optional<NumericComparison> filter_;
  std::optional<int> filter_field_;  // Set if the filter applies.
  std::vector<int> fields_;          // The file's field for each column.
  std::vector<Column> columns_;
};

}  // namespace

FileTablePtr read_parquet_file(const FileRequest& request, CallContext& context, const ParquetMessages& messages) {
  return std::make_shared<ParquetTable>(request, messages, context);
}

std::optional<RowCounter> read_parquet_filter_fast_path(const FileRequest& request,
                                                        const std::optional<NumericComparison>& comparison) {
  if (!request.options.empty()) return std::nullopt;
  const auto source = std::make_shared<const ParquetSource>(request.path, ParquetMessages{});
  if (!comparison) return [source](CallContext&) { return source->first_row(source->groups()); };
  const std::optional<int> field = find_float_field(source->schema(), comparison->column);
  if (!field) return std::nullopt;
  return [source, field = *field, comparison = *comparison](CallContext& context) {
    std::atomic<uint64_t> total = 0;
    auto count = [&](std::vector<ArrayPtr> arrays) {
      uint64_t rows = 0;
      for_each_float(*arrays.front(), [&](int64_t, double value) { rows += comparison.holds(value); });
      total += rows;
      return true;
    };
    parallel_for(context, source->groups(),
                 [&](size_t group) { source->read(group, {field}, kMorselRows, &unconverted, count, context); });
    return total.load();
  };
}

}  // namespace quorvane
