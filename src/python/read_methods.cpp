// Reading rows without SQL. These methods see the table as it is stored, not what a transaction has changed.

#include <arrow/record_batch.h>

#include <algorithm>

#include "python/answers.h"
#include "python/connection.h"
#include "python/selections.h"
#include "python/values.h"
#include "query/executor/select/query.h"
#include "storage/scan/read.h"

namespace quorvane::python {
namespace {

using Names = std::vector<std::string>;

std::optional<SingleRow> read_current_row(const Connection& connection, int64_t id, const Names* names) {
  return on_current_table(
      connection, [&](Table& table, CallContext&) { return read_row(*table.snapshot(), row_id_from(id), names); });
}

std::optional<SingleRow> retrieve(Connection& connection, int64_t id) {
  return read_current_row(connection, id, nullptr);
}

std::optional<SingleRow> retrieve_projected_row(Connection& connection, int64_t id, const Names& names) {
  return id < 0 || names.empty() ? std::nullopt : read_current_row(connection, id, &names);
}

std::optional<Object> retrieve_projected(Connection& connection, int64_t id, const Names& names) {
  std::optional<SingleRow> row = retrieve_projected_row(connection, id, names);
  return row ? std::optional(columns_result(*row)) : std::nullopt;
}

Object retrieve_many(Connection& connection, const std::vector<int64_t>& numbers) {
  if (numbers.empty()) return columns_result(Dict());
  RowIds ids = row_ids_from(numbers);
  BatchPtr rows = on_current_table(connection, [&](Table& table, CallContext& context) {
    SnapshotPtr snapshot = table.snapshot();
    return read(*snapshot, {.columns = all_columns(*snapshot->schema), .rows = std::span<const RowId>(ids)}, context);
  });
  return columns_result(columns_to_py_dict(*rows), rows->num_rows());
}

std::optional<Object> retrieve_many_projected(Connection& connection, std::vector<int64_t> ids, const Names& names) {
  if (ids.empty() || names.empty()) return {};
  std::erase_if(ids, [](int64_t id) { return id < 0; });
  BatchPtr rows = on_current_table(connection, [&](Table& table, CallContext& context) {
    return read_every_id(*table.snapshot(), row_ids_from(ids), &names, context);
  });
  if (!rows) return {};
  return columns_result(columns_to_py_dict(*rows), rows->num_rows());
}

Object retrieve_all(Connection& connection) {
  auto read_all = [](Table& table, CallContext& context) {
    SnapshotPtr snapshot = table.snapshot();
    return read(*snapshot, {.columns = all_columns(*snapshot->schema)}, context);
  };
  return rows_to_py_list(*on_current_table(connection, read_all, PyExc_RuntimeError));
}

std::vector<sql::SelectColumn> select_list(const Names* names) {
  if (!names) return {{sql::All{}}};
  std::vector<sql::SelectColumn> items;
  for (const std::string& name : *names) items.push_back({sql::Column{{"", name}}});
  return items;
}

/// Returns null if a column is missing or the comparison doesn't suit its column.
BatchPtr read_where(Connection& connection, const ColumnComparison& comparison, const Names* names, uint64_t limit,
                    uint64_t offset) {
  if (comparison.column.empty() || (names && names->empty())) return nullptr;
  TableRef table = resolve_current_table_path(connection);
  return on_table(connection, table, [&](Table& open, CallContext&) -> BatchPtr {
    SnapshotPtr snapshot = open.snapshot();
    sql::ExprPtr condition = comparison.as_expression(*snapshot->schema);
    if (!condition || !find_columns(*snapshot->schema, names)) return nullptr;
    ExecutorContext context(connection.session);
    context.pin_snapshot(table, snapshot);
    sql::SelectStatement select{
        .columns = select_list(names), .where_clause = condition, .limit = limit, .offset = offset};
    return run_query_on(table, select, context);
  });
}

std::optional<Object> retrieve_by_numeric_range_limit(Connection& connection, const std::string& column,
                                                      std::string_view op, const Number& number, uint64_t limit,
                                                      uint64_t offset) {
  auto comparison = ColumnComparison::parse(column, op, number.value);
  BatchPtr rows = comparison ? read_where(connection, *comparison, nullptr, limit, offset) : nullptr;
  if (!rows) return {};
  return columns_result(rows->num_rows() == 0 ? Dict() : columns_to_py_dict(*rows));
}

BatchPtr read_where_equal(Connection& connection, const std::string& column, const std::string& text,
                          const Names* names, uint64_t limit, uint64_t offset) {
  return read_where(connection, {column, sql::BinaryOperator::Eq, Value::string(text)}, names, limit, offset);
}

std::optional<Object> first_row_result(const BatchPtr& rows) {
  if (!rows || rows->num_rows() == 0) return {};
  return columns_result(columns_to_py_dict(*rows));
}

std::optional<Object> retrieve_first_by_string(Connection& connection, const std::string& column,
                                               const std::string& text) {
  return first_row_result(read_where_equal(connection, column, text, nullptr, 1, 0));
}

std::optional<Object> retrieve_projected_first_by_string(Connection& connection, const std::string& column,
                                                         const std::string& text, const Names& names) {
  return first_row_result(read_where_equal(connection, column, text, &names, 1, 0));
}

std::optional<Object> retrieve_projected_by_string(Connection& connection, const std::string& column,
                                                   const std::string& text, const Names& names, uint64_t limit,
                                                   uint64_t offset) {
  BatchPtr rows = read_where_equal(connection, column, text, &names, limit, offset);
  return rows ? std::optional(columns_result(columns_to_py_dict(*rows))) : std::nullopt;
}

}  // namespace

std::vector<Callable> read_methods() {
  return {
      method<retrieve>("retrieve(id)"),
      method<retrieve_projected>("retrieve_projected(id, columns)"),
      method<retrieve_projected_row>("retrieve_projected_row(id, columns)"),
      method<retrieve_many>("retrieve_many(ids)"),
      method<retrieve_many_projected>("retrieve_many_projected(ids, columns)"),
      method<retrieve_all>("retrieve_all()"),
      method<retrieve_by_numeric_range_limit>(
          "retrieve_by_numeric_range_limit(filter_column, op, value, limit, offset)"),
      method<retrieve_first_by_string>("retrieve_first_by_string_eq_limit1(column, value)"),
      method<retrieve_projected_first_by_string>(
          "retrieve_projected_first_by_string_eq_limit1(filter_column, value, columns)"),
      method<retrieve_projected_by_string>(
          "retrieve_projected_by_string_eq_limit(filter_column, value, columns, limit, offset)"),
  };
}

}  // namespace quorvane::python
