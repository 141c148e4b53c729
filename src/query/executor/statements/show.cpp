// SHOW TABLES, SHOW DATABASES, SHOW COLUMNS and DESCRIBE.

#include "query/executor/statements/show.h"

#include <algorithm>

#include "base/sorted.h"
#include "base/strings.h"
#include "fts/config.h"
#include "query/executor/statements/report.h"
#include "query/executor/statements/statements.h"
#include "storage/catalog/catalog.h"
#include "storage/side_files/table_paths.h"
#include "storage/table/table.h"

namespace quorvane {
namespace {

ExecutionResult list_names(std::string heading, const std::vector<std::string>& names) {
  Report report{{std::move(heading)}};
  for (const std::string& name : names) report.add({name});
  return report.finish();
}

ExecutionResult describe_table(const TableRef& table) {
  Report report{{"column_name"}, {"data_type"}};
  SchemaPtr schema = table.table()->schema();
  for (const Column& column : schema->columns) report.add({column.name, traits(traits(column.type).presented_as).name});
  return report.finish();
}

bool is_database(const Path& folder) {
  std::error_code unreadable;
  if (!std::filesystem::is_directory(folder, unreadable)) return false;
  std::vector<std::string> files = list_directory(folder);
  auto shows_database = [](const Path& file) { return file.extension() == ".vrel" || file == fts::kConfigFile; };
  return std::ranges::any_of(files, shows_database) ||
         (std::ranges::count(files, ".vrel_tables") && !Database::open(folder)->table_names().empty());
}

}  // namespace

std::vector<std::string> list_tables(Database& database) {
  std::vector<std::string> names = database.table_names();
  if (!database.in_memory())
    for (const std::string& name : scan_table_files(database.directory()))
      if (is_table_name(name) && database.find_table(name)) names.push_back(name);
  return sorted_without_repeats(std::move(names));
}

std::vector<std::string> list_database_folders(const Database& database) {
  if (database.in_memory()) return {};
  std::vector<std::string> names = list_directory(database.directory());
  std::erase_if(names, [&](auto& name) { return !is_utf8(name) || !is_database(database.directory() / name); });
  return names;
}

ExecutionResult execute_show_tables(const sql::ShowTables&, ExecutorContext& context) {
  return list_names("table_name", list_tables(*context.session.current_database()));
}

ExecutionResult execute_show_databases(const sql::ShowDatabases&, ExecutorContext& context) {
  std::vector<std::string> names = list_database_folders(*context.session.current_database());
  names.push_back("main");
  return list_names("database_name", sorted_without_repeats(std::move(names)));
}

ExecutionResult execute_show_columns(const sql::ShowColumns& statement, ExecutorContext& context) {
  return describe_table(context.session.resolve(statement.table));
}

ExecutionResult execute_describe(const sql::Describe& statement, ExecutorContext& context) {
  return describe_table(context.session.resolve(statement.table));
}

}  // namespace quorvane
