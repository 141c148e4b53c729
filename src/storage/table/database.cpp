#include "storage/table/database.h"

#include <algorithm>

#include "data/storage_error.h"
#include "storage/catalog/catalog.h"
#include "storage/format/stale_temporaries.h"
#include "storage/on_demand/on_demand_storage.h"
#include "storage/table/table_cache.h"
#include "storage/table/table_writer.h"

namespace quorvane {
namespace {

Path canonical_directory(const Path& directory) {
  std::error_code error;
  Path path = directory.lexically_normal();
  if (!is_in_memory_path(directory)) {
    Path absolute = std::filesystem::absolute(directory.empty() ? "." : directory, error);
    path = std::filesystem::weakly_canonical(absolute, error);
    if (error) path = absolute.lexically_normal();
  }
  return path.has_filename() || path == path.root_path() ? path : path.parent_path();
}

std::string key_of(const Path& directory, std::string_view name, std::string_view stem) {
  std::string key;
  key.reserve(directory.native().size() + name.size() + stem.size() + 2);
  return std::move(key.append(directory.native()).append("/").append(stem).append("/").append(name));
}

void require_distinct_column_names(const TableSchema& schema) {
  TableSchema so_far;
  for (const Column& column : schema.columns) {
    require_free_name(so_far, column.name);
    so_far.columns.push_back({column.name});
  }
}

}  // namespace

bool is_in_memory_path(const Path& path) { return path.native().starts_with("quorvane_memory:"); }

DatabasePtr Database::open(const Path& directory) {
  Path path = canonical_directory(directory);
  return TableCache::instance().database(path, [&] { return DatabasePtr(new Database(path)); });
}

Database::Database(Path directory)
    : directory_(std::move(directory)),
      in_memory_(is_in_memory_path(directory_)),
      catalog_(std::make_unique<Catalog>(directory_, in_memory_)) {}

Database::~Database() = default;

DatabasePtr Database::named(std::string_view name) {
  if (name.empty() || equals_ignoring_case(name, "default")) return shared_from_this();
  if (name.starts_with('.') || !is_table_name(name))
    throw Error{ErrorKind::invalid_input, "Invalid database name '", name.substr(0, name.find('\0')),
                "': use the name of one folder, without '/' or a leading '.'"};
  return open(directory_ / name);
}

std::vector<std::string> Database::table_names() {
  std::vector<std::string> names = catalog_->names();
  if (!in_memory_)
    std::erase_if(names,
                  [&](auto& name) { return read_activity(table_file_path(directory_, name)) == Activity::dropping; });
  return names;
}

uint64_t Database::generation() { return catalog_->version(); }

TablePtr Database::open_table(std::string_view name, const std::string& stem) {
  if (!in_memory_) remove_stale_temp_files_once(directory_);
  return TableCache::instance().find_or_open(key_of(directory_, name, stem), [&] {
    return std::make_shared<Table>(shared_from_this(), *catalog_, std::string(name), file_of(stem));
  });
}

Path Database::file_of(const std::string& stem) const { return directory_ / concat(stem, kTableExtension); }

std::string Database::stem_of(std::string_view name) const {
  // Tables in memory have no files that could collide.
  return in_memory_ && is_table_name(name) ? std::string(name) : table_file_stem(directory_, name);
}

std::optional<std::string> Database::owner_of(const std::string& stem) {
  if (in_memory_) return std::ranges::count(catalog_->names(), stem) ? std::optional(stem) : std::nullopt;
  std::optional<std::string> owner = catalog_->owner_of(file_of(stem));
  return owner || !file_stamp(file_of(stem)) ? owner : stem;
}

TablePtr Database::find_table(std::string_view name) {
  std::string stem = stem_of(name);
  TablePtr open = TableCache::instance().find(key_of(directory_, name, stem));
  if (open && open->state().surely_exists()) return open;
  if (in_memory_ || owner_of(stem) != name || read_activity(file_of(stem)) == Activity::dropping) return nullptr;
  return open_table(name, stem);
}

TablePtr Database::cached_or_find_table(std::string_view name) {
  TablePtr open = TableCache::instance().find(key_of(directory_, name, stem_of(name)));
  return open ? open : find_table(name);
}

TablePtr Database::table(std::string_view name) {
  TablePtr table = cached_or_find_table(name);
  if (!table) throw table_does_not_exist(name);
  return table;
}

SnapshotPtr Database::find_snapshot(std::string_view name) {
  TablePtr table = cached_or_find_table(name);
  return table ? table->state().find_snapshot() : nullptr;
}

TablePtr Database::create_table(std::string_view name, TableSchema schema, CallContext& context,
                                const std::function<void(TableWriter&)>& fill) {
  std::string stem = stem_of(name);
  require_distinct_column_names(schema);
  if (!in_memory_) make_directories(directory_);
  TablePtr table = open_table(name, stem);
  OnDemandStorage& state = table->state();
  TableLock lock(*table, context);
  state.finish_interrupted_drop(context);
  if (std::optional<std::string> owner = owner_of(stem)) {
    if (*owner == name) throw Error{ErrorKind::already_exists, "Table '", name, "' already exists"};
    throw Error{
        ErrorKind::invalid_input,       "Table name '",         name, "' is too much like that of table '", *owner,
        "': both would be stored in '", file_of(stem).native(), "'"};
  }
  table->attachments().clear();
  state.create(context, [&] {
    catalog_->declare_schema(name, schema, context);
    TableWriter writer(table, std::move(schema), context);
    if (fill) fill(writer);
    SnapshotPtr rows = writer.finish_creation();
    catalog_->add(std::string(name), context);
    return rows;
  });
  return table;
}

bool Database::drop_table(std::string_view name, CallContext& context) {
  std::string stem = stem_of(name);
  if (owner_of(stem) != name) return false;
  TablePtr table = open_table(name, stem);
  TableLock lock(*table, context);
  table->state().finish_interrupted_drop(context);
  if (owner_of(stem) != name) return false;
  table->state().drop(context);
  table->attachments().clear();
  return true;
}

void Database::drop_all_tables(CallContext& context) {
  catalog_->discard_damaged_files(context);
  for (const std::string& name : catalog_->names()) drop_table(name, context);
  if (in_memory_) return;
  for (const std::string& name : scan_table_files(directory_)) drop_table(name, context);
}

void Database::close(CallContext& context) {
  TableCache& open = TableCache::instance();
  std::exception_ptr first_error;
  for (const auto& [directory, name] : open.tables_to_close_under(directory_)) {
    try {
      DatabasePtr database = Database::open(directory);
      if (in_memory_)
        database->drop_table(name, context);
      else if (TablePtr table =
                   is_temporary_path(directory.lexically_relative(directory_)) ? nullptr : database->find_table(name))
        table->close(context);
    } catch (const Error&) {
      if (!first_error) first_error = std::current_exception();
    }
  }
  if (in_memory_)
    for (const DatabasePtr& database : open.databases_under(directory_)) database->attachments().clear();
  open.close_idle(directory_);
  if (first_error) std::rethrow_exception(first_error);
}

void Database::under_catalog_lock(CallContext& context, FunctionRef<void()> change) {
  catalog_->under_lock(context, change);
}

void Database::reset_after_fork() {
  catalog_->reset_after_fork();
  attachments_.reset_after_fork(!in_memory_);
}

}  // namespace quorvane
