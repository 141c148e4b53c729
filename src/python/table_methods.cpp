// Creating, choosing and dropping tables, and changing their columns.

#include <algorithm>

#include "data/storage_error.h"
#include "python/connection.h"
#include "python/values.h"
#include "query/executor/statements/alter_table.h"
#include "query/executor/statements/copy.h"
#include "query/session/views.h"
#include "storage/side_files/table_paths.h"

namespace quorvane::python {
namespace {

struct TypeNames {
  ColumnType type;
  std::vector<std::string_view> names;
};

using TypeTable = std::vector<TypeNames>;

const TypeTable kTypesEverywhere = {
    {ColumnType::boolean, {"bool", "boolean"}},
    {ColumnType::int64, {"i64", "int64", "integer"}},
    {ColumnType::float64, {"f64", "float64", "double"}},
    {ColumnType::string, {"str", "text", "string"}},
    {ColumnType::binary, {"bytes", "binary"}},
    {ColumnType::blob, {"blob", "largebinary", "large_binary"}},
    {ColumnType::timestamp, {"timestamp", "datetime"}},
    {ColumnType::date, {"date"}},
    {ColumnType::float32_vector, {"f32_vector", "float32_vector"}},
    {ColumnType::float16_vector, {"f16_vector", "float16_vector", "float16vector"}},
    {ColumnType::bfloat16_vector, {"bf16_vector", "bfloat16_vector"}},
    {ColumnType::int8_vector, {"i8_vector", "int8_vector"}},
    {ColumnType::uint8_vector, {"u8_vector", "uint8_vector"}},
    {ColumnType::bit1_vector, {"bit1_vector", "binary1_vector"}},
    {ColumnType::turbo_quant2_vector, {"tq2_vector", "turboquant2_vector"}},
    {ColumnType::turbo_quant3_vector, {"tq3_vector", "turboquant3_vector"}},
    {ColumnType::turbo_quant4_vector, {"tq4_vector", "turboquant4_vector"}},
};

const TypeTable kTypesOfNewTables = {
    {ColumnType::int8, {"i8", "int8"}},
    {ColumnType::int16, {"i16", "int16"}},
    {ColumnType::int32, {"i32", "int32", "int"}},
    {ColumnType::uint8, {"u8", "uint8"}},
    {ColumnType::uint16, {"u16", "uint16"}},
    {ColumnType::uint32, {"u32", "uint32"}},
    {ColumnType::uint64, {"u64", "uint64"}},
    {ColumnType::float32, {"f32", "float32", "float"}},
    {ColumnType::string, {"varchar"}},
};

const TypeTable kTypesOfAddedColumns = {{ColumnType::int64, {"int"}}, {ColumnType::float64, {"float"}}};

Column typed_column(std::string_view name, std::string_view type_name, const TypeTable& further_types,
                    std::string_view supported) {
  for (const TypeTable* table : {&kTypesEverywhere, &further_types}) {
    for (const auto& [type, names] : *table) {
      if (std::ranges::count(names, ascii_lower(type_name))) return {std::string(name), type};
    }
  }
  throw Exception{
      PyExc_ValueError, "Unknown column type '", type_name, "' for column '", name, "'. Supported: ", supported};
}

TableSchema read_schema(PyObject* types) {
  TableSchema schema;
  PyObject *name, *type;
  for (Py_ssize_t position = 0; PyDict_Next(types, &position, &name, &type);) {
    Column column = typed_column(
        column_name_of(name), from_python<std::string_view>(type), kTypesOfNewTables,
        "int8, int16, int32, int64, uint8, uint16, uint32, uint64, float32, float64, bool, string, binary, blob, "
        "float32_vector, float16_vector, bfloat16_vector, int8_vector, uint8_vector, bit1_vector, turboquant2_vector, "
        "turboquant3_vector, turboquant4_vector, timestamp, date");
    if (column.name == kIdColumnName)
      throw Exception{PyExc_ValueError, "Every table has the column '_id' already: leave it out of the schema"};
    schema.add_column(std::move(column));
  }
  return schema;
}

void create_table(Connection& connection, const std::string& name, std::optional<DictArgument> types) {
  TableSchema schema = types ? read_schema(types->object) : TableSchema{};
  in_storage(connection, [&](CallContext& context) {
    TableRef table{connection.session.current_database(), name};
    try {
      refuse_name_of_view(*table.database, name);
      table.database->create_table(name, std::move(schema), context);
    } catch (const Error& error) {
      if (error.kind() == ErrorKind::already_exists)
        throw Exception{PyExc_ValueError, table_already_exists(name).what()};
      if (error.kind() == ErrorKind::invalid_input) throw Exception{PyExc_ValueError, error.what()};
      throw Exception{PyExc_OSError, "Failed to create table: ", error.what()};
    }
    connection.session.use_table(table);
  });
}

void use_table(Connection& connection, std::string_view name) {
  in_storage(connection, [&](CallContext&) { connection.session.use_table(resolve_named_table(connection, name)); });
}

std::string current_table(Connection& connection) {
  std::optional<TableRef> table = connection.session.current_table();
  return table ? table->name : "";
}

std::vector<std::string> list_tables(Connection& connection) {
  return in_storage(connection, [&](CallContext&) { return connection.session.current_database()->table_names(); });
}

void drop_table(Connection& connection, std::string_view name) {
  in_storage(connection, [&](CallContext& context) {
    connection.session.drop_table(resolve_named_table(connection, name), context);
  });
}

void register_temp_table(Connection& connection, const std::string& name, const std::string& file_path,
                         const std::string& on_bad_lines) {
  in_storage(connection, [&](CallContext& context) {
    const TableRef table{connection.session.temporary_database(), name};
    failing_as("Failed to register temp table", [&] {
      if (table.database->find_table(name))
        throw Exception{PyExc_ValueError, "Temp table '", name, "' already exists. Use drop_temp_table() first."};
      create_table_from_file(table, file_path, {{"on_bad_lines", on_bad_lines}}, context);
    });
  });
}

void drop_temp_table(Connection& connection, std::string_view name) {
  in_storage(connection, [&](CallContext& context) {
    if (!is_table_name(name)) return;
    if (auto table = connection.session.find_temporary_table(name)) connection.session.drop_table(*table, context);
  });
}

void add_column(Connection& connection, std::string_view name, std::string_view type) {
  Column column = typed_column(
      name, ascii_lower(type), kTypesOfAddedColumns,
      "int, int64, i64, integer, float, float64, f64, double, bool, boolean, str, string, text, bytes, binary, blob, "
      "large_binary, float16_vector, float32_vector, bfloat16_vector, int8_vector, uint8_vector, bit1_vector, "
      "turboquant2_vector, turboquant3_vector, turboquant4_vector, timestamp, datetime, date");
  TableRef table = resolve_current_table_path(connection);
  on_table(connection, table, [&](Table&, CallContext& context) { add_table_column(table, column, context); });
}

void drop_column(Connection& connection, const std::string& name) {
  TableRef table = resolve_current_table_path(connection);
  on_table(connection, table, [&](Table&, CallContext& context) { drop_table_columns(table, {&name, 1}, context); });
}

void rename_column(Connection& connection, const std::string& old_name, const std::string& new_name) {
  TableRef table = resolve_current_table_path(connection);
  on_table(connection, table,
           [&](Table&, CallContext& context) { rename_table_column(table, old_name, new_name, context); });
}

std::vector<std::string> list_fields(Connection& connection) {
  SchemaPtr schema = on_current_table(connection, [](Table& table, CallContext&) { return table.schema(); });
  std::vector<std::string> names;
  for (const Column& column : schema->columns) names.push_back(column.name);
  return names;
}

std::optional<std::string_view> get_column_dtype(Connection& connection, std::string_view name) {
  SchemaPtr schema = on_current_table(connection, [](Table& table, CallContext&) { return table.schema(); });
  std::optional<size_t> column = schema->column_index_by_name(name);
  if (!column) return {};
  return traits(traits(schema->columns[*column].type).presented_as).name;
}

}  // namespace

std::vector<Callable> table_methods() {
  return {
      method<create_table>("create_table(name, schema=None)",
                           "Create a table and make it the current one. `schema` maps column names to type\n"
                           "names.\n\n"
                           "Raises ValueError if the table exists or a type is unknown."),
      method<use_table>("use_table(name)", "Make a table the current one. Raises ValueError if it does not exist."),
      method<current_table>("current_table()", "Return the name of the current table, or '' if there is none."),
      method<list_tables>("list_tables()", "Return the sorted names of the tables in the current database."),
      method<drop_table>("drop_table(name)", "Remove a table and its files. Raises ValueError if it does not exist."),
      method<register_temp_table>(
          R"(register_temp_table(name, file_path, on_bad_lines="error"))",
          "Load a CSV, JSON or Parquet file into a temporary table of this connection.\n\n"
          "The format follows from the extension. `on_bad_lines` says what happens to a CSV\n"
          "row with the wrong number of fields: \"error\", \"skip\" or \"warn\". Raises OSError\n"
          "if the file cannot be loaded."),
      method<drop_temp_table>("drop_temp_table(name)",
                              "Remove a temporary table of this connection, if there is one of this name."),
      method<add_column>("add_column(column_name, column_type)",
                         "Add a column of NULLs to the current table.\n\n"
                         "Raises ValueError for an unknown type, and OSError if the name is taken."),
      method<drop_column>("drop_column(column_name)",
                          "Remove a column from the current table. Raises OSError if it cannot be dropped."),
      method<rename_column>("rename_column(old_name, new_name)",
                            "Rename a column of the current table. Raises OSError if it is missing or the new\n"
                            "name is taken."),
      method<list_fields>("list_fields()", "Return the column names of the current table, without `_id`."),
      method<get_column_dtype>("get_column_dtype(column_name)",
                               "Return the name of a column's type, such as 'Int64', or None if the current table\n"
                               "has no such column."),
  };
}

}  // namespace quorvane::python
