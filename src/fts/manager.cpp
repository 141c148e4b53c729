#include "fts/manager.h"

#include <algorithm>

#include "fts/errors.h"
#include "storage/table/table_cache.h"

namespace quorvane::fts {
namespace {

struct FtsManager {
  std::mutex mutex;  // Guards the maps. No engine is waited for, or destroyed, while it is held.
  std::map<std::string, FtsEnginePtr> engines;
  std::map<std::string, FtsConfig> table_configs;

  /// The engines' threads are gone in a forked child, so it leaks them and opens its own.
  void reset_after_fork() {
    std::construct_at(&mutex);
    std::construct_at(&engines);
  }

  FtsEnginePtr take_engine(const std::string& table) {
    std::lock_guard guard(mutex);
    auto entry = engines.extract(table);
    return entry ? std::move(entry.mapped()) : nullptr;
  }

  /// An engine that another thread has used since it was closed stays, because it may have unsaved documents again.
  void drop_idle_engines() {
    std::vector<FtsEnginePtr> dropped;
    std::lock_guard guard(mutex);
    for (auto& [table, engine] : engines)
      if (engine.use_count() == 1 && engine->is_idle()) dropped.push_back(std::move(engine));
    std::erase_if(engines, [](const auto& entry) { return !entry.second; });
  }

  std::map<std::string, FtsEnginePtr> open_engines() {
    std::lock_guard guard(mutex);
    return engines;
  }
};

std::shared_ptr<FtsManager> manager_of(Database& database) { return database.attachments().get<FtsManager>(); }

void remove_index_files(const TableRef& table, CallContext& context) {
  if (table.database->in_memory()) return;
  IndexStore files(table.database->directory(), table.name);
  with_io_errors([&] { files.remove(context); });
}

void discard_engine(Database& database, const std::string& table, CallContext& context) {
  if (FtsEnginePtr engine = manager_of(database)->take_engine(table))
    ignoring_errors([&] { engine->detach_from_files(context); });
}

}  // namespace

FtsEnginePtr get_or_open_fts_engine(const TablePtr& table) {
  const auto entries = lookup_fts_config(*table->database());
  const auto entry = entries->find(table->name());
  FtsConfig config = entry == entries->end() ? FtsConfig{} : entry->second.config;

  const auto manager = manager_of(*table->database());
  std::lock_guard guard(manager->mutex);
  if (const auto own = manager->table_configs.find(table->name()); own != manager->table_configs.end()) {
    IndexFields entry_fields = std::exchange(config, own->second).index_fields;
    if (!config.index_fields) config.index_fields = std::move(entry_fields);
  }
  auto engine = manager->engines.find(table->name());
  if (engine == manager->engines.end())
    engine = manager->engines.emplace(table->name(), std::make_shared<FtsEngine>(table)).first;
  engine->second->configure(config);
  return engine->second;
}

void set_fts_table_config(const TableRef& table, FtsConfig config) {
  const auto manager = manager_of(*table.database);
  std::lock_guard guard(manager->mutex);
  FtsConfig& own = manager->table_configs[table.name];
  if (!config.index_fields) config.index_fields = std::move(own.index_fields);
  own = std::move(config);
}

void forget_fts_table_config(const TableRef& table) {
  const auto manager = manager_of(*table.database);
  std::lock_guard guard(manager->mutex);
  manager->table_configs.erase(table.name);
}

IndexFields overriding_fields(const TableRef& table) {
  const auto manager = manager_of(*table.database);
  std::lock_guard guard(manager->mutex);
  const auto own = manager->table_configs.find(table.name);
  return own == manager->table_configs.end() ? std::nullopt : own->second.index_fields;
}

void remove_fts_engine(const TableRef& table, IndexFiles files, CallContext& context) {
  if (FtsEnginePtr engine = manager_of(*table.database)->take_engine(table.name)) engine->detach_from_files(context);
  forget_fts_table_config(table);
  if (files == IndexFiles::remove) remove_index_files(table, context);
}

void close_fts_engines_in_dir(const Path& directory, CallContext& context) {
  std::exception_ptr first_error;
  for (const DatabasePtr& database : TableCache::instance().databases_under(directory)) {
    const auto manager = manager_of(*database);
    for (const auto& [table, engine] : manager->open_engines()) {
      try {
        engine->close(context);
      } catch (const Error&) {
        if (!first_error) first_error = std::current_exception();
      }
    }
    manager->drop_idle_engines();
  }
  TableCache::instance().close_idle(directory);
  if (first_error) std::rethrow_exception(first_error);
}

void discard_fts_engines(Database& database, CallContext& context) {
  const auto manager = manager_of(database);
  for (const auto& [table, engine] : manager->open_engines()) discard_engine(database, table, context);
  std::lock_guard guard(manager->mutex);
  manager->table_configs.clear();
}

void fts_after_write(const TablePtr& table, CallContext& context) {
  if (table->database()->in_memory() || !is_fts_enabled(*table->database(), table->name())) return;
  ignoring_errors([&] { get_or_open_fts_engine(table)->keep_up(context); });
}

void fts_after_drop_table(const TableRef& table, CallContext& context) {
  discard_engine(*table.database, table.name, context);
  ignoring_errors([&] { remove_index_files(table, context); });
}

void fts_after_rename_column(const TableRef& table, std::string_view from, std::string_view to, CallContext& context) {
  {
    const auto manager = manager_of(*table.database);
    std::lock_guard guard(manager->mutex);
    if (const auto own = manager->table_configs.find(table.name);
        own != manager->table_configs.end() && own->second.index_fields)
      std::ranges::replace(*own->second.index_fields, from, to);
  }
  rename_in_fts_config(table, from, to, context);
}

}  // namespace quorvane::fts
