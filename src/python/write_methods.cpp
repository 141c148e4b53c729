// Storing, replacing and deleting rows without SQL. Each call is a change of its own, outside any transaction.
//
// Values are coerced to their columns' types while they are read, so a bad one is refused before a lock is taken.

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>

#include "data/cell.h"
#include "data/coerce.h"
#include "python/connection.h"
#include "python/selections.h"
#include "python/values.h"
#include "storage/index/index_manager.h"
#include "storage/table/table_writer.h"

namespace quorvane::python {
namespace {

/// Runs `body(Table&, CallContext&)`, which changes the table, without the interpreter lock.
template <class Body>
decltype(auto) writing_to(const Connection& connection, const TableRef& table, Body body) {
  return on_table(connection, table, [&](Table& open, CallContext& context) {
    flush_memtable(open, context);
    return body(open, context);
  });
}

Destination find_destination(Connection& connection) {
  TableRef table = resolve_current_table_path(connection);
  SchemaPtr schema = on_table(connection, table, [](Table& open, CallContext&) { return open.schema(); });
  return connection.last_destination.emplace(std::move(table), std::move(schema));
}

/// Returns the last destination without refreshing the table, which would be a large part of a one-row insert. The
/// caller must validate the schema under the table's lock, and retry with `find_destination` before refusing a row.
std::optional<Destination> guess_destination(const Connection& connection) {
  const std::optional<Destination>& last = connection.last_destination;
  return last && last->table == connection.session.current_table() ? last : std::nullopt;
}

RowIds insert(const Connection& connection, const TableRef& table, BatchPtr rows) {
  return writing_to(connection, table, [&](Table&, CallContext& context) {
    return write(table, {.inserts = std::move(rows)}, context).inserted;
  });
}

Object one_row(DictArgument row) { return Object(PyTuple_Pack(1, row.object)); }

size_t count_columns(PyObject* row) {
  if (!PyDict_Check(row)) wrong_type("a dict for each row", row);
  size_t columns = 0;
  PyObject* key;
  for (Py_ssize_t position = 0; PyDict_Next(row, &position, &key, nullptr);)
    columns += column_name_of(key) != kIdColumnName;
  return columns;
}

/// Rows that no table could take are refused before a missing table is.
Destination find_destination_of(Connection& connection, PyObject* rows,
                                BatchPtr (*read)(PyObject*, const TableSchema&) = py_rows_to_batch) {
  try {
    return find_destination(connection);
  } catch (const Exception&) {
    read(rows, {});
    throw;
  }
}

RowIds store_rows(Connection& connection, PyObject* dicts) {
  auto [table, schema] = find_destination_of(connection, dicts);
  return insert(connection, table, py_rows_to_batch(dicts, *schema));
}

/// Returns null if a value can't be coerced to its column.
BatchPtr read_if_coercible(PyObject* dicts, const TableSchema& schema) {
  try {
    return py_rows_to_batch(dicts, schema);
  } catch (const Unstorable&) {
    return nullptr;
  }
}

/// Returns the cells of a row in the order of the schema, if it has exactly its columns and all can be coerced.
std::optional<std::vector<Value>> read_exact_row(PyObject* row, const TableSchema& schema) {
  std::vector<Value> cells(schema.columns.size());
  size_t found = 0;
  PyObject *key, *cell;
  for (Py_ssize_t position = 0; PyDict_Next(row, &position, &key, &cell);) {
    std::string_view name = column_name_of(key);
    if (name == kIdColumnName) continue;
    bool in_order = found < cells.size() && schema.columns[found].name == name;
    std::optional<size_t> column = in_order ? found : schema.column_index_by_name(name);
    if (!column) return {};
    try {
      cells[*column] = read_cell(Object::borrow(cell).get(), schema.columns[*column]);
    } catch (const Unstorable&) {
      return {};
    }
    ++found;
  }
  return found > 0 && found == cells.size() ? std::optional(std::move(cells)) : std::nullopt;
}

bool has_only(const TableSchema& schema, bool (*serves)(ColumnType)) {
  return std::ranges::all_of(schema.columns, serves, &Column::type);
}

bool is_scalar(ColumnType type) { return type != ColumnType::null && type != ColumnType::blob && !is_vector(type); }

/// Returns nothing, and writes nothing, if the guess was wrong or the row needs the general path.
std::optional<RowId> store_as_guessed(const Connection& connection, const Destination& guess, PyObject* row) {
  auto cells = has_only(*guess.schema, is_scalar) ? read_exact_row(row, *guess.schema) : std::nullopt;
  if (!cells) return {};
  return writing_to(connection, guess.table, [&](Table& table, CallContext& context) -> std::optional<RowId> {
    TableWriter writer(table.shared_from_this(), context);
    if (writer.schema() != guess.schema) return {};
    std::optional<RowId> id = writer.try_insert_row(*cells);
    writer.publish();
    return id;
  });
}

RowId store(Connection& connection, DictArgument row) {
  std::optional<Destination> guess = guess_destination(connection);
  std::optional<RowId> id = guess ? store_as_guessed(connection, *guess, row.object) : std::nullopt;
  return id ? *id : store_rows(connection, one_row(row).get()).at(0);
}

bool has_sequence(PyObject* row) {
  PyObject* cell;
  for (Py_ssize_t position = 0; PyDict_Next(row, &position, nullptr, &cell);)
    if (!PyUnicode_Check(cell) && !PyBytes_Check(cell) && PySequence_Check(cell)) return true;
  return false;
}

RowIds store_one(Connection& connection, DictArgument row) {
  if (count_columns(row.object) == 0) return {};
  if (!has_sequence(row.object)) return {store(connection, row)};
  const SchemaPtr schema = find_destination_of(connection, one_row(row).get()).schema;
  return {store(connection, {with_bytes_for_new_columns(row.object, *schema).get()})};
}

RowIds store_batch(Connection& connection, ListArgument rows) {
  return PyList_GET_SIZE(rows.object) == 0 ? RowIds{} : store_rows(connection, rows.object);
}

RowIds store_columnar(Connection& connection, DictArgument columns) {
  if (count_py_column_rows(columns.object) == 0) return {};
  auto [table, schema] = find_destination_of(connection, columns.object, py_columns_to_batch);
  return insert(connection, table, py_columns_to_batch(columns.object, *schema));
}

// The fast inserts return None, and write nothing, for rows and tables that they don't support.

bool is_unrestricted(Table& table, const TableSchema& schema) {
  return !schema.has_constraints() && !has_indexes(table, schema);
}

/// Also returns nothing if the table's schema has changed meanwhile.
std::optional<RowId> insert_into_memtable(const Connection& connection, const Destination& destination, PyObject* row) {
  const SchemaPtr& schema = destination.schema;
  auto cells = has_only(*schema, is_scalar) ? read_exact_row(row, *schema) : std::nullopt;
  if (!cells) return {};
  return on_table(connection, destination.table, [&](Table& table, CallContext& context) {
    return is_unrestricted(table, *schema) ? table.insert_into_memtable(schema, *cells, context) : std::nullopt;
  });
}

std::optional<RowIds> store_one_memtable(Connection& connection, DictArgument row) {
  if (PyDict_GET_SIZE(row.object) == 0) return RowIds{};
  std::optional<Destination> guess = guess_destination(connection);
  std::optional<RowId> id = guess ? insert_into_memtable(connection, *guess, row.object) : std::nullopt;
  if (!id) id = insert_into_memtable(connection, find_destination(connection), row.object);
  return id ? std::optional(RowIds{*id}) : std::nullopt;
}

std::optional<RowIds> append_plain_rows(Connection& connection, PyObject* dicts, Sync sync) {
  auto serves = [](ColumnType type) { return is_text(type) || traits(type).physical < PhysicalType::bytes; };
  const Destination destination = find_destination_of(connection, dicts);
  const TableSchema& schema = *destination.schema;
  BatchPtr rows = read_if_coercible(dicts, schema);
  auto is_filled = [&](const Column& column) {
    ArrayPtr values = rows->GetColumnByName(column.name);
    return values && values->null_count() == 0;
  };
  if (!rows || schema.columns.empty() || rows->num_columns() != std::ssize(schema.columns) ||
      !has_only(schema, serves) || !std::ranges::all_of(schema.columns, is_filled)) {
    return {};
  }
  return writing_to(connection, destination.table, [&](Table& table, CallContext& context) -> std::optional<RowIds> {
    if (!is_unrestricted(table, schema)) return {};
    RowIds ids = write(destination.table, {.inserts = std::move(rows)}, context).inserted;
    if (sync == Sync::yes) failing_as("Failed to durable-insert", [&] { table.flush(context); });
    return ids;
  });
}

std::optional<RowIds> store_rows_delta(Connection& connection, ListArgument rows) {
  return PyList_GET_SIZE(rows.object) == 0 ? RowIds{} : append_plain_rows(connection, rows.object, Sync::no);
}

template <Sync sync>
std::optional<RowIds> store_one_delta(Connection& connection, DictArgument row) {
  return count_columns(row.object) == 0 ? RowIds{} : append_plain_rows(connection, one_row(row).get(), sync);
}

// Changes by id

/// Sets every column of the row: to its value in `given`, which may bring new columns, or to NULL.
ChangeSet replacement(const TableSchema& before, RowId id, const arrow::RecordBatch& given) {
  TableSchema schema = before;
  for (const auto& field : given.schema()->fields())
    schema.add_column({field->name(), column_type_of(*field->type()).value()});
  ChangeSet change;
  for (int column = 0; column < std::ssize(schema.columns); ++column) {
    const std::string& name = schema.columns[column].name;
    if (ArrayPtr value = given.GetColumnByName(name)) {
      change.updates.push_back({{id}, column, value});
    } else if (!std::ranges::count(schema.vector_derivations, name, &VectorDerivation::target)) {
      change.updates.push_back({{id}, column, Value()});
    }
  }
  if (schema != before) change.schema = std::make_shared<TableSchema>(std::move(schema));
  return change;
}

bool replace(Connection& connection, int64_t number, DictArgument row) {
  if (number < 0) return false;
  RowId id = row_id_from(number);
  const Destination destination = find_destination(connection);
  BatchPtr given = py_rows_to_batch(one_row(row).get(), *destination.schema);
  return writing_to(connection, destination.table, [&](Table&, CallContext& context) {
    bool found = false;
    write(
        destination.table,
        [&](const Snapshot& now) {
          found = now.locate(id).has_value();
          return found ? replacement(*now.schema, id, *given) : ChangeSet{};
        },
        context);
    return found;
  });
}

bool delete_batch(Connection& connection, const std::vector<int64_t>& ids) {
  if (ids.empty()) return true;
  TableRef table = resolve_current_table_path(connection);
  return writing_to(connection, table, [&](Table&, CallContext& context) {
    return write(table, {.deletes = row_ids_from(ids)}, context).deleted > 0;
  });
}

bool delete_row(Connection& connection, int64_t id) { return delete_batch(connection, {id}); }

bool is_indexed(Table& table, const TableSchema& schema, const std::string& column) {
  return std::ranges::any_of(IndexManager(table).definitions(schema),
                             [&](const IndexDefinition& index) { return std::ranges::count(index.columns, column); });
}

/// Returns null if a number can't be coerced. Floats are truncated to integers for dates and timestamps too.
ArrayPtr coerce_numbers(const std::vector<Number>& numbers, const Column& column) {
  std::vector<Value> values;
  values.reserve(numbers.size());
  for (const Number& number : numbers) values.push_back(number.value);
  try {
    return coerce(coerce(values, is_time(column.type) ? Column{column.name, ColumnType::int64} : column), column);
  } catch (const Error& error) {
    if (error.kind() != ErrorKind::invalid_input) throw;
    return nullptr;
  }
}

/// Returns for each id whether it named a row, or nothing if this fast path doesn't support the column or
/// a value can't be coerced.
std::optional<std::vector<int>> update_numbers(const Connection& connection, const std::vector<int64_t>& numbers,
                                               const std::string& name, const std::vector<Number>& values) {
  if (name == kIdColumnName || std::ranges::any_of(numbers, [](int64_t id) { return id < 0; })) return {};
  TableRef table = resolve_current_table_path(connection);
  RowIds ids = row_ids_from(numbers);
  std::optional<std::vector<int>> found;
  writing_to(connection, table, [&](Table& open, CallContext& context) {
    write(
        table,
        [&](const Snapshot& now) -> ChangeSet {
          std::optional<size_t> position = now.schema->column_index_by_name(name);
          if (!position || now.schema->has_constraints() || is_indexed(open, *now.schema, name)) return {};
          const Column& column = now.schema->columns[*position];
          ArrayPtr coerced = holds_numbers(column.type) ? coerce_numbers(values, column) : nullptr;
          if (!coerced) return {};
          found.emplace();
          for (RowId id : ids) found->push_back(now.locate(id).has_value());
          return {.updates = {{ids, static_cast<int>(*position), coerced}}};
        },
        context);
  });
  return found;
}

std::optional<int> update_numeric_by_id_inplace(Connection& connection, int64_t id, const std::string& column,
                                                Number value) {
  auto found = update_numbers(connection, {id}, column, {value});
  return found ? std::optional(found->front()) : std::nullopt;
}

std::optional<std::vector<int>> update_numeric_by_id_batch(Connection& connection, const std::vector<int64_t>& ids,
                                                           const std::string& column,
                                                           const std::vector<Number>& values) {
  if (ids.size() != values.size()) throw Exception{PyExc_ValueError, "ids and values must have the same length"};
  if (ids.empty()) return std::vector<int>{};
  return update_numbers(connection, ids, column, values);
}

}  // namespace

std::vector<Callable> write_methods() {
  return {
      method<store>("store(data)",
                    "Add a row to the current table and return its `_id`. Unknown keys become new\n"
                    "columns.\n\n"
                    "Raises ValueError for a value that its column cannot take, and OSError for a\n"
                    "violated constraint."),
      method<store_one>("store_one(row)",
                        "Like store(), but return the `_id` in a list. An empty row stores nothing and gives\n"
                        "[]."),
      method<store_batch>("store_batch(data)",
                          "Add a list of rows as store() does, all or none, and return their ids."),
      method<store_columnar>("store_columnar(columns)",
                             "Add rows that are given as a list for each column, all or none, and return their\n"
                             "ids.\n\n"
                             "Raises what store() does, and ValueError if the lists differ in length."),
      method<store_one_memtable>(
          "store_one_memtable(row)",
          "Keep a row in memory until the next other write, flush() or close(), and return\n"
          "[id].\n\n"
          "Returns None, and stores nothing, unless the row has exactly the table's columns and\n"
          "the table has no constraints, indexes, blobs or vectors."),
      method<store_one_delta<Sync::no>>("store_one_delta(row)", "Like store_rows_delta(), for one row."),
      method<store_rows_delta>("store_rows_delta(rows)",
                               "Append rows that fill every column of a plain table, and return their ids.\n\n"
                               "Returns None, and stores nothing, for a NULL, a missing or unknown column, or a\n"
                               "table with constraints, indexes, bytes or vectors."),
      method<store_one_delta<Sync::yes>>("store_one_delta_durable(row)",
                                         "Like store_one_delta(), followed by flush()."),
      method<replace>("replace(id, data)",
                      "Give a row new values, and NULL in the columns that `data` lacks. Returns whether\n"
                      "the row exists.\n\n"
                      "Raises what store() does."),
      method<delete_row>("delete(id)", "Delete the row with this `_id`, and return whether it existed."),
      method<delete_batch>("delete_batch(ids)",
                           "Delete the rows with these ids. Returns False if ids were given and none of them\n"
                           "existed."),
      method<update_numeric_by_id_inplace>(
          "update_numeric_by_id_inplace(id, column, value)",
          "Set one number. Returns 1, or 0 if the row does not exist.\n\n"
          "Returns None, and changes nothing, if the table has constraints or the column is\n"
          "indexed or holds no numbers: use UPDATE then."),
      method<update_numeric_by_id_batch>("update_numeric_by_id_batch(ids, column, values)",
                                         R"(Batch numeric update for many `_id` rows in a single pass.

Uses the in-place mmap writer when the row group layout allows it, and
otherwise records all rows in the DeltaStore with one persistence call,
avoiding the per-statement SQL executor cost for bulk backfills.

Returns `None` when the fast path cannot serve the batch as a whole
(for example constraints, indexes, or a non-numeric column); callers
must then fall back to per-statement execution. Otherwise returns one
entry per input id: `Some(affected)` when handled, or `None` for an
individual row that needs the general UPDATE path.)"),
  };
}

}  // namespace quorvane::python
