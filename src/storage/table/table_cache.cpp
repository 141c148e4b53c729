#include "storage/table/table_cache.h"

#include <algorithm>

#include "base/fork.h"
#include "storage/on_demand/on_demand_storage.h"
#include "storage/table/table.h"

namespace quorvane {
namespace {

constexpr size_t kMaxIdleTables = 64;

bool is_under(const Path& inner, const Path& outer) { return std::ranges::mismatch(inner, outer).in2 == outer.end(); }

}  // namespace

TableCache& TableCache::instance() {
  // The cache is never destroyed, because other threads may still use it while the process exits.
  static TableCache* tables = [] {
    after_fork([] { tables->reset_after_fork(); });
    return new TableCache;
  }();
  return *tables;
}

DatabasePtr TableCache::database(const Path& directory, FunctionRef<DatabasePtr()> open) {
  std::lock_guard guard(mutex_);
  if (DatabasePtr known = databases_[directory].lock()) return known;
  std::erase_if(databases_, [](const auto& entry) { return entry.second.expired(); });
  DatabasePtr database = open();
  databases_[directory] = database;
  return database;
}

TablePtr TableCache::find(const std::string& key) {
  std::lock_guard guard(mutex_);
  auto found = tables_.find(key);
  if (found == tables_.end()) return nullptr;
  found->second.last_use = ++clock_;
  return found->second.table;
}

TablePtr TableCache::find_or_open(const std::string& key, FunctionRef<TablePtr()> open) {
  std::lock_guard guard(mutex_);
  if (auto found = tables_.find(key); found != tables_.end()) return found->second.table;
  if (tables_.size() >= kMaxIdleTables) {
    std::vector<Entries::iterator> idle = idle_tables();
    std::ranges::sort(idle, std::greater{}, [](Entries::iterator entry) { return entry->second.last_use; });
    for (size_t i = kMaxIdleTables - 1; i < idle.size(); ++i) close(idle[i]);
  }
  TablePtr table = open();
  if (auto steps = local_steps_.extract(key)) table->state().local_steps = steps.mapped();
  table->state().was_written = evicted_after_write_.erase(key) > 0;
  tables_.emplace(key, Entry{table, ++clock_});
  return table;
}

std::vector<DatabasePtr> TableCache::databases_under(const Path& directory) {
  std::lock_guard guard(mutex_);
  std::vector<DatabasePtr> found;
  for (const auto& [path, known] : databases_)
    if (DatabasePtr database = known.lock(); database && is_under(path, directory)) found.push_back(database);
  return found;
}

std::vector<TableCache::TableName> TableCache::tables_to_close_under(const Path& directory) {
  std::lock_guard guard(mutex_);
  std::vector<TableName> found;
  for (const auto& [key, entry] : tables_)
    if (is_under(entry.table->path(), directory))
      found.push_back({entry.table->database()->directory(), entry.table->name()});
  for (const auto& [key, table] : evicted_after_write_)
    if (is_under(table.directory, directory)) found.push_back(table);
  return found;
}

void TableCache::close_idle(const Path& directory) {
  std::lock_guard guard(mutex_);
  for (Entries::iterator entry : idle_tables())
    if (is_under(entry->second.table->path(), directory)) close(entry);
}

std::vector<TableCache::Entries::iterator> TableCache::idle_tables() {
  std::vector<Entries::iterator> idle;
  for (auto entry = tables_.begin(); entry != tables_.end(); ++entry)
    if (entry->second.table.use_count() == 1 && entry->second.table->state().is_idle()) idle.push_back(entry);
  return idle;
}

void TableCache::close(Entries::iterator entry) {
  if (uint64_t steps = entry->second.table->state().local_steps) local_steps_[entry->first] = steps;
  Table& table = *entry->second.table;
  if (table.state().was_written && !table.state().in_memory())
    evicted_after_write_[entry->first] = {table.database()->directory(), table.name()};
  tables_.erase(entry);
}

void TableCache::reset_after_fork() {
  std::construct_at(&mutex_);
  evicted_after_write_.clear();
  for (const auto& [path, known] : databases_)
    if (DatabasePtr database = known.lock()) database->reset_after_fork();
  for (const auto& [key, entry] : tables_) {
    entry.table->state().reset_after_fork();
    entry.table->attachments().reset_after_fork(!entry.table->state().in_memory());
  }
}

}  // namespace quorvane
