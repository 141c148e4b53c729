// Files in FROM: 'sales.csv', and the functions READ_CSV, READ_JSON and READ_PARQUET.

#include <arrow/type.h>

#include "files/csv/csv_table.h"
#include "files/json/json_lines.h"
#include "files/parquet/parquet_table.h"
#include "query/binder/binder.h"
#include "query/binder/file_shapes.h"
#include "query/expressions/branches.h"
#include "query/expressions/comparison.h"

namespace quorvane {
namespace {

/// What FROM says about a file.
struct WrittenFile {
  FileRequest request;
  std::string label;
  bool is_function;

  std::string_view stage() const { return is_function ? "table_function" : "direct_file"; }
};

WrittenFile written_file(const sql::FromItem& item) {
  if (auto* file = item.as<sql::DirectFile>())
    return {
        .request = read_file_by_extension(file->file), .label = file->alias.value_or(file->file), .is_function = false};
  const auto& call = *item.as<sql::TableFunction>();
  return {.request = run_read_table_function(call.func, call.file, call.options),
          .label = call.alias.value_or(call.func),
          .is_function = true};
}

/// Returns a way to count the statement's rows without building columns, if its format has one.
std::optional<RowCounter> counter_for(const WrittenFile& file, const sql::SelectStatement& statement,
                                      CallContext& context) {
  const auto comparison = statement.where_clause ? as_numeric_comparison(*statement.where_clause) : std::nullopt;
  if (statement.where_clause && !comparison) return std::nullopt;
  if (file.request.format == FileFormat::parquet) return read_parquet_filter_fast_path(file.request, comparison);
  if (file.request.format == FileFormat::csv)
    return comparison ? std::nullopt : std::optional(csv_file_fast_scan(file.request, context));
  const bool counts_lines = file.is_function && !statement.limit && !statement.offset;
  return counts_lines ? read_json_fast_path(file.request.path, comparison) : std::nullopt;
}

bool has_csv_shapes(const WrittenFile& file) {
  const std::string& path = file.request.path;
  return file.request.format == FileFormat::csv &&
         (file.is_function || has_extension(path, ".csv") || has_extension(path, ".tsv"));
}

TableSchema as_table_schema(const arrow::Schema& schema) {
  TableSchema table;
  for (const auto& field : schema.fields()) table.columns.push_back({field->name(), *column_type_of(*field->type())});
  return table;
}

}  // namespace

bool is_file(const sql::FromItem& item) { return item.is<sql::DirectFile>() || item.is<sql::TableFunction>(); }

void SelectBinder::bind_file(const sql::FromItem& item) {
  WrittenFile file = written_file(item);
  const sql::SelectStatement& statement = *select_->statement;
  file.request.row_limit = file_read_row_limit(statement);
  FileSource source{.table = bind_context_.context().files.open(file.request, context()), .stage = file.stage()};
  const arrow::Schema& schema = *source.table->schema();

  // In two shapes of aggregation over CSV, an empty field is a missing value even in a text column.
  if (has_csv_shapes(file)) {
    const TableSchema columns = as_table_schema(schema);
    const std::optional<std::string> key = simple_group_key(statement, columns);
    sums_need_values_ = key.has_value();
    for (const std::string& name : key ? std::vector{*key} : distinct_count_columns(statement))
      if (const auto column = columns.column_index_by_name(name)) source.empty_is_null.push_back(*column);
  }

  NamedSource named{file.label};
  for (const auto& field : schema.fields())
    named.add_column(field->name(), slots().add({field->type()}), field->type());
  add_source({std::move(source)}, std::move(named));
}

/// Binds a COUNT(*) as the one value of a source that does the counting, and tells whether the statement allows that.
bool SelectBinder::bind_file_count(const sql::SelectStatement& statement) {
  const bool may_name_outer_column = bind_context_.outer && statement.where_clause;
  if (!statement.from || !is_file(*statement.from) || may_name_outer_column || !bind_context_.context().use_fast_paths)
    return false;
  const std::optional<std::string> name = count_star_select_name(statement);
  if (!name) return false;
  const WrittenFile file = written_file(*statement.from);
  std::optional<RowCounter> counter = counter_for(file, statement, context());
  if (!counter) return false;

  const Slot count = slots().add({arrow::int64()});
  add_source({FileSource{.table = count_as_table(*std::move(counter)), .stage = file.stage()}, {count}}, {});
  select_->output.push_back({.name = *name, .slot = count, .any_case = true, .nullable = false});
  select_->offset = statement.offset.value_or(0);
  select_->limit = statement.limit.value_or(kNoLimit);
  return true;
}

/// Makes the SUM or AVG of a group without values NULL instead of 0.
Slot SelectBinder::null_without_values(Slot result, const sql::Aggregate& item) {
  const Slot count = bind_aggregate({.func = sql::AggregateFunction::Count, .argument = item.argument});
  const BoundPtr has_values =
      make_comparison(slots().reading(count), Comparator::greater, make_constant(Value::int64(0)));
  return slots().computing(make_case({has_values}, {slots().reading(result)}));
}

}  // namespace quorvane
