// A directory of named tables, shared with other processes; or, for a path that begins with "quorvane_memory:", tables
// without files that belong to this process. There is one Database for each directory, and any thread may use it.
//
// Temporary tables are the tables of a database below ".vrel_tmp".
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/call_context.h"
#include "base/file.h"
#include "data/schema.h"
#include "storage/table/attachments.h"

namespace quorvane {

class Catalog;
class Database;
class Table;
class TableWriter;
struct Snapshot;
using DatabasePtr = std::shared_ptr<Database>;
using TablePtr = std::shared_ptr<Table>;

bool is_in_memory_path(const Path&);

class Database : public std::enable_shared_from_this<Database> {
 public:
  /// Opens a database without touching any file: the directory is created with the first table. Relative paths and
  /// symbolic links to one directory give the same object.
  static DatabasePtr open(const Path& directory);
  ~Database();

  const Path& directory() const { return directory_; }
  bool in_memory() const { return in_memory_; }

  /// Returns the database in the folder of this name; "" and "default", in any letter case, name this one. Anything
  /// but one plain folder name is refused as invalid input.
  DatabasePtr named(std::string_view name);

  /// Returns the table names in byte order.
  std::vector<std::string> table_names();

  /// Returns a counter that changes whenever any process creates or drops a table.
  uint64_t generation();

  /// Returns null if there is no such table. Throws, as invalid input, if no table can have this name: an empty one,
  /// one with "/" or NUL or more than 128 bytes.
  TablePtr find_table(std::string_view name);

  /// Returns a table without checking its files if it is already open. If there is no such table, this call or the
  /// first use of its result throws "Table '{}' does not exist".
  TablePtr table(std::string_view name);

  /// Returns a snapshot of the table that `find_table` finds, or null. It checks the files once instead of twice.
  std::shared_ptr<const Snapshot> find_snapshot(std::string_view name);

  /// Creates the table, or throws "Table '{}' already exists". What `fill` applies to its writer appears together with
  /// the table; after an error there is no table. Without rows no table file is written.
  TablePtr create_table(std::string_view name, TableSchema, CallContext&,
                        const std::function<void(TableWriter&)>& fill = {});

  /// Removes the table with all its files but the lock file, and tells whether there was one.
  bool drop_table(std::string_view name, CallContext&);

  /// Drops every table, also those that only have a file.
  void drop_all_tables(CallContext&);

  /// Flushes the memtables of this database and of those below it, then throws the first error, if any. In-memory
  /// tables are dropped instead. The object stays usable.
  void close(CallContext&);

  /// Runs `change` while no other thread or process changes the list of tables. It must not take a table's lock.
  void under_catalog_lock(CallContext&, FunctionRef<void()> change);

  Attachments& attachments() { return attachments_; }

  /// Makes the object usable in a forked child.
  void reset_after_fork();

 private:
  explicit Database(Path directory);

  TablePtr open_table(std::string_view name, const std::string& stem);
  /// Returns the cached table of this name, even if it has been dropped since, or else the result of `find_table`.
  TablePtr cached_or_find_table(std::string_view name);
  std::string stem_of(std::string_view name) const;
  Path file_of(const std::string& stem) const;
  /// Returns the name of the table that is, or would be, stored in this file.
  std::optional<std::string> owner_of(const std::string& stem);

  Path directory_;
  bool in_memory_;
  std::unique_ptr<Catalog> catalog_;
  Attachments attachments_;
};

/// Names a table, which need not exist.
struct TableRef {
  DatabasePtr database;
  std::string name;

  TablePtr table() const { return database->table(name); }
  bool operator==(const TableRef&) const = default;
};

}  // namespace quorvane
