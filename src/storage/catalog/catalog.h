// The catalog of a database: its table names, and the schemas with which they were declared. It is thread-safe.
//
// As long as nothing was ever written to the catalog's file, the tables are those whose files lie in the directory.
// A database in memory has the same list without any file, and needs no declared schemas.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/file.h"
#include "data/schema.h"

namespace quorvane {

class Catalog {
 public:
  Catalog(const Path& directory, bool in_memory);

  /// Returns the table names in byte order.
  std::vector<std::string> names();

  /// Returns a counter that changes whenever the list of tables does.
  uint64_t version();

  /// Returns the name of the listed table that a table file belongs to.
  std::optional<std::string> owner_of(const Path& table_file);

  std::optional<TableSchema> declared_schema(std::string_view name) const;
  std::map<std::string, TableSchema> declared_schemas() const;

  /// Runs `change` under the catalog's lock, which is reentrant. The methods below take it themselves.
  void under_lock(CallContext&, FunctionRef<void()> change);

  void declare_schema(std::string_view name, const TableSchema&, CallContext&);
  /// Lists the name, if it isn't listed.
  void add(const std::string& name, CallContext&);
  /// Removes the name and its schema.
  void remove(std::string_view name, CallContext&);

  /// Removes the files that cannot be read, so that the tables can be dropped.
  void discard_damaged_files(CallContext&);

  /// Puts all changes on stable storage, and the entries of the directory with them. Without this a power cut may undo
  /// a change, but never leaves the catalog unreadable.
  void sync() const;

  void reset_after_fork();

 private:
  /// Refreshes `names_` and runs `read` with `mutex_` held.
  void with_names(FunctionRef<void()> read);
  void refresh();
  File open_for_changes();

  Path directory_;
  bool in_memory_;
  Path path_ = directory_ / ".vrel_tables";
  Path registry_path_ = directory_ / ".vrel_schemas";

  std::recursive_mutex changing_;  // The in-process half of the catalog's lock. Guards `holds_file_lock_`.
  bool holds_file_lock_ = false;

  std::mutex mutex_;  // Guards what follows.
  std::optional<File> file_;
  FileStamp file_identity_;
  uint64_t generation_ = 0;
  uint64_t version_ = 0;
  std::vector<std::string> names_;
};

/// Returns the names of the table files in a directory.
std::vector<std::string> scan_table_files(const Path& directory);

}  // namespace quorvane
