#include "server/postgres/catalog_tables.h"

#include <arrow/compute/cast.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <map>

#include "base/error.h"
#include "data/array_writer.h"
#include "data/coerce.h"
#include "query/executor/statements/show.h"
#include "server/postgres/rows.h"
#include "storage/table/table.h"

namespace quorvane::postgres {
namespace {

constexpr int kCatalogSchemaOid = 11, kPublicSchemaOid = 2200, kOwnerOid = 10, kFirstTableOid = 16384;

/// Turns texts, numbers and booleans into the cells of a row.
template <class... Cells>
std::vector<Value> row(const Cells&... cells) {
  auto to_value = []<class Cell>(const Cell& cell) {
    if constexpr (std::is_same_v<Cell, Value>)
      return cell;
    else if constexpr (std::is_same_v<Cell, bool>)
      return Value::boolean(cell);
    else if constexpr (std::is_integral_v<Cell>)
      return Value::int64(cell);
    else
      return Value::string(std::string(cell));
  };
  return {to_value(cells)...};
}

struct ListedTable {
  int oid;
  TableRef table;
};

struct ListedColumn {
  int position;  // Counted from 1.
  std::string name;
  const PgType& type;
};

/// Lists the tables by name. Of those with the same name, the one in the served directory itself is shown.
std::vector<ListedTable> list_database_tables(Database& root) {
  std::map<std::string, DatabasePtr> databases;
  auto add_tables_of = [&](const DatabasePtr& database) {
    for (const std::string& name : list_tables(*database)) databases.emplace(name, database);
  };
  add_tables_of(root.shared_from_this());
  for (const std::string& name : list_database_folders(root)) add_tables_of(Database::open(root.directory() / name));
  if (databases.empty()) databases.emplace("default", root.shared_from_this());

  std::vector<ListedTable> tables;
  for (const auto& [name, database] : databases)
    tables.push_back({kFirstTableOid + static_cast<int>(tables.size()), {database, name}});
  return tables;
}

/// A table that cannot be read has only `_id`, so that it doesn't hide the others.
std::vector<ListedColumn> list_columns(const TableRef& table) {
  std::vector<ListedColumn> columns = {{1, std::string(kIdColumnName), kInt8}};
  try {
    const SchemaPtr schema = table.table()->schema();
    for (const Column& column : schema->columns) {
      const PgType& type = pg_type_for_arrow(*column.arrow_type());
      columns.push_back({static_cast<int>(columns.size()) + 1, column.name, type.oid == kVarchar.oid ? kText : type});
    }
  } catch (const Error&) {
  }
  return columns;
}

template <auto make_row>
CatalogRows per_table(Database& root) {
  CatalogRows rows;
  for (const ListedTable& table : list_database_tables(root)) rows.push_back(make_row(table));
  return rows;
}

template <auto make_row>
CatalogRows per_column(Database& root) {
  CatalogRows rows;
  for (const ListedTable& table : list_database_tables(root))
    for (const ListedColumn& column : list_columns(table.table)) rows.push_back(make_row(table, column));
  return rows;
}

CatalogRows no_rows(Database&) { return {}; }

CatalogRows pg_namespace_rows(Database&) {
  return {row(kCatalogSchemaOid, "pg_catalog", kOwnerOid), row(kPublicSchemaOid, kSchemaName, kOwnerOid)};
}

CatalogRows pg_database_rows(Database&) {
  constexpr int kUtf8Encoding = 6;
  return {row(1, kDatabaseName, kOwnerOid, kUtf8Encoding)};
}

CatalogRows pg_type_rows(Database&) {
  CatalogRows rows;
  for (const PgType& type : {kInt8, kInt4, kText, kFloat8, kBool, kBytea, kVarchar, kDate, kTimestamp})
    rows.push_back(row(type.oid, type.name, kCatalogSchemaOid, type.size));
  return rows;
}

CatalogRows pg_settings_rows(Database&) {
  CatalogRows rows;
  for (const auto& [name, value] : kSettings) rows.push_back(row(name, value));
  return rows;
}

std::vector<Value> pg_class_row(const ListedTable& listed) {
  constexpr int kHeapAccessMethod = 2;
  const Value unknown_row_count = Value::float64(-1);
  return row(listed.oid, listed.table.name, kPublicSchemaOid, 0, 0, kOwnerOid, kHeapAccessMethod, listed.oid, 0, 0,
             unknown_row_count, 0, 0, false, false, "p", "r", 0, 0, false, false, false, false, false, true, "d",
             false);
}

std::vector<Value> pg_tables_row(const ListedTable& listed) {
  return row(kSchemaName, listed.table.name, "vrel", Value(), false, false, false, false);
}

std::vector<Value> pg_stat_tables_row(const ListedTable& listed) {
  return row(listed.oid, kSchemaName, listed.table.name, 0, 0);
}

std::vector<Value> information_schema_tables_row(const ListedTable& listed) {
  return row(kDatabaseName, kSchemaName, listed.table.name, "BASE TABLE");
}

std::vector<Value> pg_attribute_row(const ListedTable& listed, const ListedColumn& column) {
  return row(listed.oid, column.name, column.position, column.type.oid, column.name == kIdColumnName);
}

std::vector<Value> information_schema_columns_row(const ListedTable& listed, const ListedColumn& column) {
  return row(kDatabaseName, kSchemaName, listed.table.name, column.name, column.position, column.type.sql_name,
             column.name == kIdColumnName ? "NO" : "YES");
}

using Field = std::shared_ptr<arrow::Field>;

Field int4(std::string name) { return arrow::field(std::move(name), arrow::int32(), false); }
Field int8(std::string name) { return arrow::field(std::move(name), arrow::int64(), false); }
Field float8(std::string name) { return arrow::field(std::move(name), arrow::float64(), false); }
Field flag(std::string name) { return arrow::field(std::move(name), arrow::boolean(), false); }
Field text(std::string name) { return arrow::field(std::move(name), arrow::utf8(), false); }
Field nullable(const Field& field) { return field->WithNullable(true); }

std::vector<CatalogTable> make_catalog_tables() {
  const arrow::FieldVector statistics = {int4("relid"), text("schemaname"), text("relname"), int8("n_live_tup"),
                                         int8("n_dead_tup")};
  // clang-format off
  return {
      {"pg_namespace", {int4("oid"), text("nspname"), int4("nspowner")}, pg_namespace_rows},
      {"pg_database", {int4("oid"), text("datname"), int4("datdba"), int4("encoding")}, pg_database_rows},
      {"pg_class",
       {int4("oid"), text("relname"), int4("relnamespace"), int4("reltype"), int4("reloftype"), int4("relowner"),
        int4("relam"), int4("relfilenode"), int4("reltablespace"), int4("relpages"), float8("reltuples"),
        int4("relallvisible"), int4("reltoastrelid"), flag("relhasindex"), flag("relisshared"), text("relpersistence"),
        text("relkind"), int4("relnatts"), int4("relchecks"), flag("relhasrules"), flag("relhastriggers"),
        flag("relhassubclass"), flag("relrowsecurity"), flag("relforcerowsecurity"), flag("relispopulated"),
        text("relreplident"), flag("relispartition")},
       per_table<pg_class_row>},
      {"pg_attribute", {int4("attrelid"), text("attname"), int4("attnum"), int4("atttypid"), flag("attnotnull")},
       per_column<pg_attribute_row>},
      {"pg_type", {int4("oid"), text("typname"), int4("typnamespace"), int4("typlen")}, pg_type_rows},
      {"information_schema.tables",
       {text("table_catalog"), text("table_schema"), text("table_name"), text("table_type")},
       per_table<information_schema_tables_row>},
      {"information_schema.columns",
       {text("table_catalog"), text("table_schema"), text("table_name"), text("column_name"), int8("ordinal_position"),
        text("data_type"), text("is_nullable")},
       per_column<information_schema_columns_row>},
      {"pg_settings", {text("name"), text("setting")}, pg_settings_rows},
      {"pg_tables",
       {text("schemaname"), text("tablename"), text("tableowner"), nullable(text("tablespace")), flag("hasindexes"),
        flag("hasrules"), flag("hastriggers"), flag("rowsecurity")},
       per_table<pg_tables_row>},
      {"pg_stat_user_tables", statistics, per_table<pg_stat_tables_row>},
      {"pg_stat_all_tables", statistics, per_table<pg_stat_tables_row>},
      {"pg_am", {nullable(text("amname")), nullable(int4("oid"))}, no_rows},
      {"pg_index", {nullable(int4("indexrelid")), nullable(int4("indrelid"))}, no_rows},
      {"pg_constraint", {nullable(text("conname")), nullable(text("contype"))}, no_rows},
      {"pg_proc", {nullable(text("proname")), nullable(int4("oid"))}, no_rows},
      {"pg_description", {nullable(int4("objoid")), nullable(text("description"))}, no_rows},
  };
  // clang-format on
}

}  // namespace

BatchPtr CatalogTable::engine_batch(const CatalogRows& rows) const {
  std::vector<ArrayPtr> arrays;
  for (const Field& field : columns) {
    std::vector<Value> cells;
    for (const std::vector<Value>& cells_of_row : rows) cells.push_back(cells_of_row.at(arrays.size()));
    arrays.push_back(coerce(cells, Column{field->name(), column_type_of(*field->type()).value()}));
  }
  return make_batch(arrow::schema(columns), std::ssize(rows), std::move(arrays));
}

BatchPtr CatalogTable::batch(const CatalogRows& rows) const {
  std::vector<ArrayPtr> arrays = engine_batch(rows)->columns();
  for (size_t i = 0; i < arrays.size(); ++i) arrays[i] = take(arrow::compute::Cast(*arrays[i], columns[i]->type()));
  return make_batch(arrow::schema(columns), std::ssize(rows), std::move(arrays));
}

const CatalogTable* find_catalog_table(std::string_view name) {
  static const std::vector<CatalogTable>& tables = *new std::vector(make_catalog_tables());
  auto found = std::ranges::find(tables, name, &CatalogTable::name);
  return found == tables.end() ? nullptr : &*found;
}

}  // namespace quorvane::postgres
