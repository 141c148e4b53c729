// Opening and closing a connection, and choosing its database.

#include "python/connection.h"

#include <algorithm>

#include "data/storage_error.h"
#include "fts/manager.h"
#include "query/session/views.h"
#include "storage/format/blob_store.h"
#include "storage/format/stale_temporaries.h"
#include "storage/table/temporary_database.h"

namespace quorvane::python {
namespace {

constexpr std::array<std::string_view, 3> kDurabilityNames = {"fast", "safe", "max"};

DurabilityLevel parse_durability(std::string_view text) {
  auto found = std::ranges::find(kDurabilityNames, ascii_lower(text));
  if (found == kDurabilityNames.end()) {
    throw Exception{PyExc_ValueError, "Invalid durability level '", text, "'. Must be 'fast', 'safe', or 'max'"};
  }
  return static_cast<DurabilityLevel>(found - kDurabilityNames.begin());
}

void drop_everything(Database& root, CallContext& context) {
  fts::discard_fts_engines(root, context);
  if (root.in_memory()) return root.close(context);
  root.drop_all_tables(context);
  remove_tree(root.directory() / fts::kIndexFolder);
}

void prepare_folder(const Database& root) try {
  make_directories(root.directory());
  make_directories(root.directory() / kTemporaryTablesFolder, Sync::no);
  remove_abandoned_temporary_databases(root);
} catch (const Error&) {
  // A read-only database can still be queried.
}

std::unique_ptr<Connection> open(OfType<&PyUnicode_Type> path, bool drop_if_exists, std::string_view durability) {
  DurabilityLevel level = parse_durability(durability);
  Path directory = folder_of_table(from_python<Path>(path.object));
  return without_gil([&] {
    return raising(PyExc_OSError, [&] {
      auto connection = std::make_unique<Connection>(Database::open(directory), level);
      Database& root = *connection->session.root();
      MethodContext context(*connection);
      if (drop_if_exists) drop_everything(root, context);
      if (!root.in_memory()) prepare_folder(root);
      return connection;
    });
  });
}

void close(Connection& connection) {
  in_storage(connection, [&](CallContext& context) { connection.session.close(context); });
}

void save(Connection&) {}

std::string_view get_durability(Connection& connection) {
  return kDurabilityNames[static_cast<size_t>(connection.session.durability())];
}

void use_database(Connection& connection, const std::string& name) {
  bool named_in_memory = without_gil([&] {
    DatabasePtr database = raising(PyExc_ValueError, [&] { return connection.session.root()->named(name); });
    bool named = database != connection.session.root();
    try {
      if (named && !database->in_memory()) make_directories(database->directory());
    } catch (const Error& error) {
      throw Exception{PyExc_OSError, "Cannot create database '", name, "': ", error.what()};
    }
    connection.session.use_database(database);
    return named && database->in_memory();
  });
  connection.database_name = name;
  if (named_in_memory) connection.memory_databases.insert(name);
}

std::string current_database(Connection& connection) { return connection.database_name; }

bool is_database_folder(const Path& folder) {
  std::string name = folder.filename();
  std::error_code unreadable;
  return is_utf8(name) && !name.starts_with('.') && name != "indexes" && name != fts::kIndexFolder &&
         std::filesystem::is_directory(folder, unreadable) && !is_blob_store_dir(folder);
}

std::vector<std::string> list_databases(Connection& connection) {
  Database& root = *connection.session.root();
  if (root.in_memory()) return {connection.memory_databases.begin(), connection.memory_databases.end()};
  return in_storage(connection, [&](CallContext&) {
    std::set<std::string> names = {"default"};
    std::error_code unreadable;
    for (std::filesystem::directory_iterator entry(root.directory(), unreadable), end; entry != end;
         entry.increment(unreadable))
      if (is_database_folder(entry->path())) names.insert(entry->path().filename());
    return std::vector(names.begin(), names.end());
  });
}

}  // namespace

Path folder_of_table(Path file) {
  if (!file.has_filename()) file = file.parent_path();
  if (file.has_parent_path()) return file.parent_path();
  return is_in_memory_path(file) ? file : ".";
}

MethodContext::MethodContext(const Connection& connection) {
  durability = connection.session.durability();
  lock_deadline = Deadline::clock::now() + std::chrono::seconds(30);
}

TableRef resolve_named_table(const Connection& connection, std::string_view name) {
  try {
    if (std::optional<TableRef> temporary = connection.session.find_temporary_table(name)) return *temporary;
    TableRef table{connection.session.current_database(), std::string(name)};
    if (table.database->find_table(name)) return table;
    if (name.find('.') != name.npos) table = connection.session.resolve(name);
    if (table.database->find_table(table.name)) return table;
  } catch (const Error& error) {
    throw Exception{error.kind() == ErrorKind::invalid_input ? PyExc_ValueError : PyExc_OSError, error.what()};
  }
  throw Exception{PyExc_ValueError, table_not_found(name).what()};
}

TableRef resolve_current_table_path(const Connection& connection) {
  std::optional<TableRef> table = connection.session.current_table();
  if (!table) throw Exception{PyExc_ValueError, "No table selected. Call create_table() or use_table() first."};
  return *std::move(table);
}

void raise_table_error(const TableRef& table, const Error& error, PyObject* failure) {
  if (error.kind() == ErrorKind::not_found &&
      !raising(failure, [&] { return table.database->find_table(table.name); })) {
    throw Exception{PyExc_ValueError, table_not_found(table.name).what()};
  }
  throw Exception{failure, error.what()};
}

void failing_as(std::string_view failure, FunctionRef<void()> step) {
  try {
    step();
  } catch (const Error& error) {
    if (error.kind() == ErrorKind::would_block) throw;
    throw Error{error.kind(), failure, ": ", error.what()};
  }
}

void flush_memtable(Table& table, CallContext& context) {
  failing_as("Failed to flush buffered row", [&] { table.flush_memtable(context); });
}

RowIds row_ids_from(const std::vector<int64_t>& numbers) {
  RowIds ids(numbers.size());
  std::ranges::transform(numbers, ids.begin(), row_id_from);
  return ids;
}

Callable connection_constructor() {
  return function<open>(R"(VrelStorage(path, drop_if_exists=False, durability="fast"))",
                        R"(VrelStorage - On-demand columnar storage engine

This storage engine uses V4 format (.vrel) for persistence and supports:
- On-demand column reading (only loads requested columns)
- On-demand row range reading (only loads requested rows)
- Soft delete with deleted bitmap
- Full SQL query support via VrelExecutor
- Cross-platform file locking for concurrent access safety
  - Read operations use shared locks (multiple readers allowed)
  - Write operations use exclusive locks (single writer)
- Multi-database support: named databases stored in subdirectories)");
}

std::vector<Callable> connection_methods() {
  return {
      method<close>("close()",
                    "Roll back an open transaction, drop the temporary tables, and save all others.\n"
                    "The connection stays usable.\n\n"
                    "Raises OSError if something cannot be saved."),
      method<save>("save()",
                   "Do nothing: a write is in its file when it returns. flush() and close() make it\n"
                   "survive a power cut."),
      method<get_durability>("get_durability()",
                             "Return the level that the connection was opened with: 'fast', 'safe' or 'max'."),
      method<use_database>("use_database_(db_name)",
                           "Make a named database the current one, and create it if need be. 'default' is the\n"
                           "one that was opened.\n\n"
                           "Raises ValueError for a name that no database can have."),
      method<current_database>("current_database_()",
                               "Return the name that use_database_() was last given, or '' before that."),
      method<list_databases>("list_databases_()",
                             "Return the sorted names of the databases: 'default' and the folders in it."),
  };
}

}  // namespace quorvane::python
