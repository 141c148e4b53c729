// CREATE, DROP and ALTER FTS INDEX, and SHOW FTS INDEXES.

#include <arrow/record_batch.h>

#include <algorithm>

#include "fts/manager.h"
#include "query/executor/statements/report.h"
#include "query/executor/statements/statements.h"

namespace quorvane {
namespace {

ExecutionResult status(const auto&... pieces) {
  Report report{{"status"}};
  report.add({concat(pieces...)});
  return report.finish();
}

/// Returns the number of live rows. A table that does not exist yet is indexed when it is first searched.
uint64_t index_existing_rows(const TableRef& target, CallContext& context) {
  const TablePtr table = target.database->find_table(target.name);
  if (!table) return 0;
  fts::get_or_open_fts_engine(table)->backfill(context);
  return table->snapshot()->live_rows;
}

void add_fts_config_rows(Report& report, std::string_view name, Database& database) {
  const auto entries = fts::lookup_fts_config(database);
  for (const auto& [table, entry] : *entries) {
    const fts::IndexFields& fields = entry.config.index_fields;
    report.add({name, table, Value::boolean(entry.enabled), fields ? join(*fields, ", ") : "(all string cols)",
                Value::boolean(entry.config.lazy_load), Value::int64(entry.listed_cache_size)});
  }
}

/// Returns the sorted names of the folders in a directory that have a configuration file.
std::vector<std::string> list_fts_config_dirs(const Path& directory) {
  std::vector<std::string> names;
  std::error_code unreadable;
  for (std::filesystem::directory_iterator entry(directory, unreadable), end; entry != end;
       entry.increment(unreadable)) {
    std::string name = entry->path().filename();
    if (name != fts::kIndexFolder && is_utf8(name) &&
        std::filesystem::exists(entry->path() / fts::kConfigFile, unreadable))
      names.push_back(std::move(name));
  }
  std::ranges::sort(names);
  return names;
}

}  // namespace

ArrowSchemaPtr fts_status_schema() { return status("").batch->schema(); }

ExecutionResult execute_create_fts_index(const sql::CreateFtsIndex& statement, ExecutorContext& context) {
  const TableRef target = context.session.resolve(statement.table);
  const fts::FtsConfig config{
      .index_fields = statement.fields, .lazy_load = statement.lazy_load, .cache_size = statement.cache_size};
  fts::register_fts_index_config(target, config, context);
  fts::remove_fts_engine(target, fts::IndexFiles::remove, context);
  const uint64_t rows = index_existing_rows(target, context);
  return status("FTS index created on '", statement.table,
                "' (fields: ", statement.fields ? join(*statement.fields, ", ") : "all string cols", ", ", rows,
                " rows indexed)");
}

ExecutionResult execute_drop_fts_index(const sql::DropFtsIndex& statement, ExecutorContext& context) {
  const TableRef target = context.session.resolve(statement.table);
  fts::remove_fts_config(target, context);
  fts::remove_fts_engine(target, fts::IndexFiles::remove, context);
  return status("FTS index dropped for table '", statement.table, "'");
}

ExecutionResult execute_enable_fts_index(const sql::AlterFtsIndexEnable& statement, ExecutorContext& context) {
  const TableRef target = context.session.resolve(statement.table);
  fts::enable_fts_config(target, context);
  fts::forget_fts_table_config(target);
  return status("FTS index enabled for '", statement.table, "' (", index_existing_rows(target, context),
                " rows indexed)");
}

ExecutionResult execute_disable_fts_index(const sql::AlterFtsIndexDisable& statement, ExecutorContext& context) {
  fts::disable_fts_config(context.session.resolve(statement.table), context);
  return status("FTS index disabled for table '", statement.table, "' (index files kept)");
}

ExecutionResult execute_show_fts_indexes(const sql::ShowFtsIndexes&, ExecutorContext& context) {
  Report report{{"database"},
                {"table"},
                {"enabled", ColumnType::boolean},
                {"fields"},
                {"lazy_load", ColumnType::boolean},
                {"cache_size", ColumnType::int64}};
  const DatabasePtr database = context.session.current_database();
  add_fts_config_rows(report, "default", *database);
  if (!database->in_memory())
    for (const std::string& name : list_fts_config_dirs(database->directory()))
      add_fts_config_rows(report, name, *Database::open(database->directory() / name));
  return report.finish();
}

}  // namespace quorvane
