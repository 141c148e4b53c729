// Reading rows without SQL. These methods see the table as it is stored, not what a transaction has changed.

#include <arrow/record_batch.h>

#include <algorithm>

#include "python/answers.h"
#include "python/connection.h"
#include "python/selections.h"
#include "python/values.h"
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
  if (numbers.empty()) return ids_to_py_rows(nullptr);
  const RowIds ids = row_ids_from(numbers);
  return ids_to_py_rows(on_current_table(connection, [&](Table& table, CallContext& context) {
    return read_whole_rows(*table.snapshot(), ids, context);
  }));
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

/// Returns what `read(const FoundRows&, CallContext&)` makes of the matching rows. Its result is empty if a column is
/// missing or the comparison doesn't suit its column.
template <class Read>
auto read_where(Connection& connection, const ColumnComparison& comparison, const Names* names, uint64_t limit,
                uint64_t offset, Read read) {
  using Result = std::invoke_result_t<Read, const FoundRows&, CallContext&>;
  if (comparison.column.empty() || (names && names->empty())) return Result{};
  return on_current_table(connection, [&](Table& table, CallContext& context) {
    const SnapshotPtr snapshot = table.snapshot();
    std::optional<ColumnPredicate> predicate = predicate_of(comparison, *snapshot->schema);
    std::optional<std::vector<int>> columns = find_columns(*snapshot->schema, names);
    if (!predicate || !columns) return Result{};
    const Scan scan(*snapshot, {.tests = {*std::move(predicate)}}, {}, context);
    return read(FoundRows{snapshot, *std::move(columns), find_rows(scan, offset, limit)}, context);
  });
}

ColumnComparison equals_text(const std::string& column, const std::string& text) {
  return {column, Comparator::equal, Value::string(text)};
}

std::optional<Object> retrieve_by_numeric_range_limit(Connection& connection, const std::string& column,
                                                      std::string_view op, const Number& number, uint64_t limit,
                                                      uint64_t offset) {
  auto comparison = parse_comparison(column, op, number.value);
  BatchPtr rows = comparison
                      ? read_where(connection, *comparison, nullptr, limit, offset, std::mem_fn(&FoundRows::to_batch))
                      : nullptr;
  if (!rows) return {};
  return columns_result(rows->num_rows() == 0 ? Dict() : columns_to_py_dict(*rows));
}

std::optional<Object> first_row_where(Connection& connection, const ColumnComparison& comparison, const Names* names) {
  auto read = [](const FoundRows& found, CallContext&) { return read_plain_rows(found); };
  const PlainRows row = read_where(connection, comparison, names, 1, 0, read);
  return row.cells.empty() ? std::nullopt : std::optional(columns_result(row));
}

std::optional<Object> retrieve_first_by_string(Connection& connection, const std::string& column,
                                               const std::string& text) {
  return first_row_where(connection, equals_text(column, text), nullptr);
}

std::optional<Object> retrieve_projected_first_by_string(Connection& connection, const std::string& column,
                                                         const std::string& text, const Names& names) {
  return first_row_where(connection, equals_text(column, text), &names);
}

/// Throws if the table has the column, but it holds no text.
void refuse_other_than_text(const TableSchema& schema, const std::string& name) {
  const std::optional<size_t> column = schema.column_index_by_name(name);
  if (column && !is_text(schema.columns[*column].type))
    throw Error{ErrorKind::invalid_input, "column '", name, "' is not a string column"};
}

std::optional<Object> retrieve_projected_by_string(Connection& connection, const std::string& column,
                                                   const std::string& text, const Names& names, uint64_t limit,
                                                   uint64_t offset) {
  if (column.empty() || names.empty()) return {};
  BatchPtr rows =
      read_where(connection, equals_text(column, text), &names, limit, offset, std::mem_fn(&FoundRows::to_batch));
  if (rows) return columns_result(columns_to_py_dict(*rows));
  if (limit == 0) {
    Dict no_rows;
    for (const std::string& name : names) no_rows.set(name, Names{});
    return columns_result(no_rows);
  }
  on_current_table(connection,
                   [&](Table& table, CallContext&) { refuse_other_than_text(*table.snapshot()->schema, column); });
  return {};
}

}  // namespace

std::vector<Callable> read_methods() {
  return {
      method<retrieve>("retrieve(id)", "Return the row as a dict with `_id` first, or None."),
      method<retrieve_projected>("retrieve_projected(id, columns)",
                                 "Return these columns of one row under 'columns_dict', or None."),
      method<retrieve_projected_row>("retrieve_projected_row(id, columns)",
                                     "Return these columns of one row as a dict, or None."),
      method<retrieve_many>("retrieve_many(ids)",
                            "Return the rows that exist under 'columns_dict', in the order of `ids`."),
      method<retrieve_many_projected>(
          "retrieve_many_projected(ids, columns)",
          "Return these columns of the rows in the order of their ids, or None if one is missing."),
      method<retrieve_all>("retrieve_all()", "Return every row as a dict."),
      method<retrieve_by_numeric_range_limit>(
          "retrieve_by_numeric_range_limit(filter_column, op, value, limit, offset)",
          "Return a page of the rows whose column is <, <=, =, >= or > a number, or None if it holds no numbers."),
      method<retrieve_first_by_string>(
          "retrieve_first_by_string_eq_limit1(column, value)",
          "Return the first row whose column has this text, or None. Repeated calls use a hash index."),
      method<retrieve_projected_first_by_string>(
          "retrieve_projected_first_by_string_eq_limit1(filter_column, value, columns)",
          "Return these columns of the first row that has the text, or None."),
      method<retrieve_projected_by_string>(
          "retrieve_projected_by_string_eq_limit(filter_column, value, columns, limit, offset)",
          "Return these columns of a page of the rows that have the text, or None if a column is missing.\n\n"
          "Raises OSError if `filter_column` holds no text."),
  };
}

}  // namespace quorvane::python
