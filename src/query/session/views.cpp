#include "query/session/views.h"

#include <mutex>

#include "query/ast/json.h"

namespace quorvane {
namespace {

using CatalogPtr = std::shared_ptr<const sql::ViewCatalog>;

Path views_path(const Database& database) { return database.directory() / ".vrel_views.json"; }

CatalogPtr read_catalog(const Path& path) {
  auto catalog = std::make_shared<sql::ViewCatalog>();
  std::optional<std::string> text = read_file(path);
  if (!text) return catalog;
  try {
    for (const auto& [name, view] : sql::view_catalog_from_json(*text).views)
      catalog->views[unicode_lower(name)] = view;
  } catch (const Error& fault) {
    throw Error{ErrorKind::invalid_data, "The file of views ", path.native(),
                " is damaged; mend or remove it: ", fault.what()};
  }
  return catalog;
}

/// The views as last read from the file. For a database without files this is the only copy.
class ViewCache {
 public:
  CatalogPtr get(const Database& database) {
    std::lock_guard guard(mutex_);
    if (database.in_memory()) return catalog_;
    if (std::optional<FileStamp> stamp = file_stamp(views_path(database)); stamp != stamp_) {
      catalog_ = read_catalog(views_path(database));
      stamp_ = stamp;
    }
    return catalog_;
  }

  void set(sql::ViewCatalog catalog, std::optional<FileStamp> stamp) {
    std::lock_guard guard(mutex_);
    catalog_ = std::make_shared<const sql::ViewCatalog>(std::move(catalog));
    stamp_ = stamp;
  }

 private:
  std::mutex mutex_;  // Guards what follows.
  CatalogPtr catalog_ = std::make_shared<const sql::ViewCatalog>();
  std::optional<FileStamp> stamp_;
};

void change_views(Database& database, FunctionRef<void(sql::ViewCatalog&)> change, CallContext& context) {
  auto cache = database.attachments().get<ViewCache>();
  Path path = views_path(database);
  database.under_catalog_lock(context, [&] {
    sql::ViewCatalog catalog = *(database.in_memory() ? cache->get(database) : read_catalog(path));
    change(catalog);
    std::string text = sql::serialize_view_catalog_json(catalog);
    if (database.in_memory()) return cache->set(std::move(catalog), std::nullopt);
    // Every query reads this file, so at no durability level may a power cut leave it half written.
    if (catalog.views.empty()) {
      remove_file(path);
      sync_directory_of(path);
    } else {
      replace_file(path, text, Sync::yes);
    }
    cache->set(std::move(catalog), file_stamp(path));
  });
}

}  // namespace

sql::Node<sql::SelectStatement> find_view(Database& database, std::string_view name) {
  CatalogPtr catalog = database.attachments().get<ViewCache>()->get(database);
  auto found = catalog->views.find(unicode_lower(name));
  return found == catalog->views.end() ? nullptr : found->second;
}

void store_view(Database& database, std::string_view name, sql::SelectStatement query, CallContext& context) {
  std::string key = unicode_lower(name);
  for (const std::string& table : database.table_names())
    if (unicode_lower(table) == key) throw view_conflicts_with_table();
  auto view = sql::make_node<sql::SelectStatement>(std::move(query));
  change_views(
      database, [&](sql::ViewCatalog& catalog) { catalog.views[key] = view; }, context);
}

void remove_view(Database& database, std::string_view name, CallContext& context) {
  if (!find_view(database, name)) return;
  change_views(
      database, [&](sql::ViewCatalog& catalog) { catalog.views.erase(unicode_lower(name)); }, context);
}

void refuse_name_of_view(Database& database, std::string_view name) {
  try {
    if (!find_view(database, name)) return;
  } catch (const Error&) {
    return;
  }
  throw Error{ErrorKind::invalid_input, "Table name conflicts with existing view '", name, "'"};
}

Error view_conflicts_with_table() { return Error{ErrorKind::invalid_input, "View name conflicts with existing table"}; }

}  // namespace quorvane
