// The databases and tables that this process has open. Idle tables are evicted in LRU order; the last 64 stay open.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "storage/table/database.h"

namespace quorvane {

class TableCache {
 public:
  /// Returns the process-wide cache.
  static TableCache& instance();

  DatabasePtr database(const Path& directory, FunctionRef<DatabasePtr()> open);

  /// Returns null if no table is open under this key.
  TablePtr find(const std::string& key);
  TablePtr find_or_open(const std::string& key, FunctionRef<TablePtr()> open);

  /// Returns the databases in and below a directory.
  std::vector<DatabasePtr> databases_under(const Path& directory);

  struct TableName {
    Path directory;
    std::string name;
  };
  /// Returns the tables in and below a directory that are open, or that were evicted after a write.
  std::vector<TableName> tables_to_close_under(const Path& directory);

  /// Closes the tables under the directory that nobody uses.
  void close_idle(const Path& directory);

 private:
  struct Entry {
    TablePtr table;
    uint64_t last_use;
  };
  using Entries = std::unordered_map<std::string, Entry>;

  std::vector<Entries::iterator> idle_tables();
  void close(Entries::iterator);
  void reset_after_fork();

  std::mutex mutex_;  // Guards all members below.
  std::map<std::string, std::weak_ptr<Database>> databases_;
  Entries tables_;
  uint64_t clock_ = 0;
  /// Keeps the local epochs of evicted tables from going back.
  std::unordered_map<std::string, uint64_t> local_steps_;
  /// The evicted tables that `close` must still make durable.
  std::unordered_map<std::string, TableName> evicted_after_write_;
};

}  // namespace quorvane
