#include "storage/catalog/catalog.h"

#include <algorithm>

#include "base/error.h"
#include "base/sorted.h"
#include "storage/catalog/catalog_file.h"
#include "storage/catalog/schema_registry.h"
#include "storage/format/schema_block.h"
#include "storage/side_files/lock_file.h"
#include "storage/side_files/table_paths.h"

namespace quorvane {
namespace {

bool is_damaged(FunctionRef<void()> read) {
  try {
    read();
    return false;
  } catch (const Error& error) {
    if (error.kind() != ErrorKind::invalid_data) throw;
    return true;
  }
}

}  // namespace

std::vector<std::string> scan_table_files(const Path& directory) {
  std::vector<std::string> names;
  for (std::string& file : list_directory(directory)) {
    if (!file.ends_with(kTableExtension)) continue;
    file.resize(file.size() - kTableExtension.size());
    if (is_table_name(file)) names.push_back(std::move(file));
  }
  return sorted_without_repeats(std::move(names));
}

Catalog::Catalog(const Path& directory, bool in_memory) : directory_(directory), in_memory_(in_memory) {}

void Catalog::refresh() {
  std::optional<FileStamp> stamp = file_stamp(path_);
  if (!stamp || !file_ || !stamp->same_file(file_identity_)) {
    generation_ = 0;
    file_ = File::open_if_exists(path_, File::Mode::read);
    if (file_) file_identity_ = file_->stamp();
  }
  uint64_t generation = file_ ? read_catalog_generation(*file_) : 0;
  if (generation != 0 && generation == generation_) return;

  std::vector<std::string> names = generation == 0 ? scan_table_files(directory_) : CatalogFile(*file_).names();
  std::erase_if(names, std::not_fn(is_table_name));
  names = sorted_without_repeats(std::move(names));
  if (generation != 0 || names != names_) ++version_;
  names_ = std::move(names);
  generation_ = generation;
}

void Catalog::with_names(FunctionRef<void()> read) {
  auto attempt = [&] {
    std::lock_guard guard(mutex_);
    if (!in_memory_) refresh();
    read();
  };
  try {
    attempt();
  } catch (const Error& error) {
    if (error.kind() != ErrorKind::invalid_data && error.kind() != ErrorKind::would_block) throw;
    // A slot that is being written appears damaged, so retry under the lock.
    CallContext context;
    context.lock_deadline = Deadline::clock::now() + std::chrono::seconds(30);
    under_lock(context, attempt);
  }
}

std::vector<std::string> Catalog::names() {
  std::vector<std::string> names;
  with_names([&] { names = names_; });
  return names;
}

uint64_t Catalog::version() {
  uint64_t version = 0;
  with_names([&] { version = version_; });
  return version;
}

std::optional<std::string> Catalog::owner_of(const Path& table_file) {
  std::string stem = table_file.filename().native();
  stem.resize(stem.size() - kTableExtension.size());
  std::optional<std::string> owner;
  with_names([&] {
    if (std::ranges::binary_search(names_, stem)) {
      owner = stem;
    } else if (stem.find('_') != stem.npos) {
      auto found = std::ranges::find(names_, stem, [&](auto& name) { return table_file_stem(directory_, name); });
      if (found != names_.end()) owner = *found;
    }
  });
  return owner;
}

std::map<std::string, TableSchema> Catalog::declared_schemas() const {
  std::map<std::string, TableSchema> schemas;
  if (in_memory_) return schemas;
  for (const SchemaRegistry::Entry& entry : read_schema_registry(registry_path_).entries)
    schemas.emplace(entry.table, parse_table_schema(entry.schema_block));
  return schemas;
}

std::optional<TableSchema> Catalog::declared_schema(std::string_view name) const {
  for (const SchemaRegistry::Entry& entry : read_schema_registry(registry_path_).entries)
    if (entry.table == name) return parse_table_schema(entry.schema_block);
  return std::nullopt;
}

void Catalog::under_lock(CallContext& context, FunctionRef<void()> change) {
  Path lock_path = beside(path_, ".lock");
  wait_for_lock(lock_path, context, [&] { return changing_.try_lock(); });
  std::lock_guard guard(changing_, std::adopt_lock);
  if (in_memory_ || holds_file_lock_) return change();

  make_directories(directory_);
  File file(lock_path, File::Mode::create);
  FileLock lock(file, LockMode::exclusive, context);
  struct Held {
    bool& held;
    ~Held() { held = false; }
  } held{holds_file_lock_ = true};
  change();
}

void Catalog::declare_schema(std::string_view name, const TableSchema& schema, CallContext& context) {
  std::string block = serialize_table_schema(schema);
  if (in_memory_) return;
  under_lock(context, [&] {
    SchemaRegistry registry = read_schema_registry(registry_path_);
    auto entry = std::ranges::find(registry.entries, name, &SchemaRegistry::Entry::table);
    if (entry == registry.entries.end()) entry = registry.entries.insert(entry, {std::string(name), {}});
    entry->schema_block = std::move(block);
    write_schema_registry(registry_path_, registry);
  });
}

File Catalog::open_for_changes() {
  if (!file_stamp(path_)) {
    TemporaryFile empty(path_);
    empty.file().write(0, empty_catalog_file());
    empty.file().sync();
    empty.create_target(Sync::no);
  }
  return File(path_, File::Mode::write);
}

void Catalog::add(const std::string& name, CallContext& context) {
  if (in_memory_) {
    std::lock_guard guard(mutex_);
    names_.insert(std::ranges::lower_bound(names_, name), name);
    ++version_;
    return;
  }
  under_lock(context, [&] {
    File file = open_for_changes();
    CatalogFile catalog(file);
    std::vector<std::string> listed = catalog.names();
    auto is_listed = [&](const std::string& table) { return std::ranges::count(listed, table) > 0; };
    if (catalog.generation() == 0) {
      std::vector<std::string> found = scan_table_files(directory_);
      // Tables that are being created, as this one is, list themselves: their names may differ from their files'.
      std::erase_if(found, [&](const std::string& table) {
        return is_listed(table) || read_activity(table_file_path(directory_, table)) == Activity::dropping;
      });
      catalog.add(found);
    }
    if (!is_listed(name)) catalog.add({&name, 1});
  });
}

void Catalog::remove(std::string_view name, CallContext& context) {
  if (in_memory_) {
    std::lock_guard guard(mutex_);
    version_ += std::erase(names_, name);
    return;
  }
  under_lock(context, [&] {
    if (std::optional<File> file = File::open_if_exists(path_, File::Mode::write)) {
      CatalogFile catalog(*file);
      if (catalog.generation() != 0 || std::ranges::count(catalog.names(), name)) catalog.remove(name);
    }
    SchemaRegistry registry = read_schema_registry(registry_path_);
    if (std::erase_if(registry.entries, [&](const SchemaRegistry::Entry& entry) { return entry.table == name; }))
      write_schema_registry(registry_path_, registry);
  });
}

void Catalog::sync() const {
  sync_if_exists(path_);
  sync_if_exists(directory_);
}

void Catalog::discard_damaged_files(CallContext& context) {
  if (in_memory_ || !file_stamp(directory_)) return;
  under_lock(context, [&] {
    if (is_damaged([&] { names(); })) remove_file(path_);
    if (is_damaged([&] { read_schema_registry(registry_path_); })) remove_file(registry_path_);
  });
}

void Catalog::reset_after_fork() {
  std::construct_at(&changing_);
  std::construct_at(&mutex_);
  holds_file_lock_ = false;
}

}  // namespace quorvane
