#include "fts/config.h"

#include <algorithm>
#include <mutex>
#include <nlohmann/json.hpp>

#include "base/error.h"
#include "storage/side_files/table_paths.h"

namespace quorvane::fts {
namespace {

using Json = nlohmann::json;
using EntriesPtr = std::shared_ptr<const FtsEntries>;

Json parse_document(std::string_view text) {
  // Copying and printing a document recurse, so a deeply nested one counts as not JSON.
  constexpr int kMaxDepth = 128;
  bool is_too_deep = false;
  auto limit_depth = [&](int depth, Json::parse_event_t, Json&) { return !(is_too_deep |= depth > kMaxDepth); };
  Json document = Json::parse(text, limit_depth, /*allow_exceptions=*/false);
  return document.is_discarded() || is_too_deep ? Json::object() : document;
}

const Json& member(const Json& object, const std::string& name) {
  static const Json kNull;
  const auto found = object.find(name);
  return found == object.end() ? kNull : *found;
}

FtsEntry read_entry(const Json& json) {
  FtsEntry entry{.enabled = member(json, "enabled") == true, .json = json.dump()};
  if (const Json& fields = member(json, "index_fields"); fields.is_array()) {
    entry.config.index_fields.emplace();
    for (const Json& field : fields)
      if (field.is_string()) entry.config.index_fields->push_back(field.get<std::string>());
  }
  entry.config.lazy_load = member(member(json, "config"), "lazy_load") == true;
  const Json& cache_size = member(member(json, "config"), "cache_size");
  if (cache_size.is_number_unsigned()) entry.config.cache_size = cache_size.get<uint64_t>();
  if (cache_size.is_number_integer() && std::in_range<int64_t>(entry.config.cache_size))
    entry.listed_cache_size = cache_size.get<int64_t>();
  return entry;
}

EntriesPtr read_entries(std::string_view text) {
  auto entries = std::make_shared<FtsEntries>();
  if (const Json document = parse_document(text); document.is_object())
    for (const auto& item : document.items()) entries->emplace(item.key(), read_entry(item.value()));
  return entries;
}

Json entry_for(const FtsConfig& config) {
  return {{"enabled", true},
          {"index_fields", config.index_fields ? Json(*config.index_fields) : Json()},
          {"config", {{"lazy_load", config.lazy_load}, {"cache_size", config.cache_size}}}};
}

/// The document as it was last read. For an in-memory database this is the only copy.
class ConfigCache {
 public:
  EntriesPtr entries(const Database& database) {
    std::lock_guard guard(mutex_);
    if (database.in_memory()) return entries_;
    if (path_.empty()) path_ = database.directory() / kConfigFile;
    try {
      if (const std::optional<FileStamp> stamp = file_stamp(path_); stamp != stamp_) {
        entries_ = read_entries(read_file(path_).value_or(""));
        stamp_ = stamp;
      }
    } catch (const Error&) {
      entries_ = std::make_shared<const FtsEntries>();
      stamp_.reset();
    }
    return entries_;
  }

  void set(std::string_view text, std::optional<FileStamp> stamp) {
    std::lock_guard guard(mutex_);
    entries_ = read_entries(text);
    stamp_ = stamp;
  }

  std::string text_in_memory;  // The catalog's lock guards it.

 private:
  std::mutex mutex_;  // Guards what follows.
  Path path_;
  EntriesPtr entries_ = std::make_shared<const FtsEntries>();
  std::optional<FileStamp> stamp_;
};

enum class IfCorrupt { fail, leave };

void save_fts_config(const TableRef& table, IfCorrupt if_corrupt, FunctionRef<void(Json& document)> change,
                     CallContext& context) {
  require_table_name(table.name);
  Database& database = *table.database;
  const auto cache = database.attachments().get<ConfigCache>();
  const Path path = database.directory() / kConfigFile;
  database.under_catalog_lock(context, [&] {
    Json document = parse_document(database.in_memory() ? cache->text_in_memory : read_file(path).value_or(""));
    if (!document.is_object()) {
      if (if_corrupt == IfCorrupt::fail) throw Error{ErrorKind::invalid_input, "Corrupt fts_config.json"};
      return;
    }
    change(document);
    const std::string text = document.dump(-1, ' ', false, Json::error_handler_t::replace);
    if (database.in_memory()) return cache->set(cache->text_in_memory = text, std::nullopt);
    replace_file(path, text, sync_for(context));
    cache->set(text, file_stamp(path));
  });
}

void set_enabled(Json& document, const std::string& table, bool enabled) {
  if (member(document, table).is_object()) document[table]["enabled"] = enabled;
}

}  // namespace

EntriesPtr lookup_fts_config(Database& database) {
  return database.attachments().get<ConfigCache>()->entries(database);
}

bool is_fts_enabled(Database& database, std::string_view table) {
  const EntriesPtr entries = lookup_fts_config(database);
  const auto found = entries->find(table);
  return found != entries->end() && found->second.enabled;
}

void register_fts_index_config(const TableRef& table, const FtsConfig& config, CallContext& context) {
  auto replace = [&](Json& document) { document[table.name] = entry_for(config); };
  save_fts_config(table, IfCorrupt::fail, replace, context);
}

void enable_fts_config(const TableRef& table, CallContext& context) {
  auto enable = [&](Json& document) {
    document.emplace(table.name, entry_for({}));
    set_enabled(document, table.name, true);
  };
  save_fts_config(table, IfCorrupt::fail, enable, context);
}

void disable_fts_config(const TableRef& table, CallContext& context) {
  auto disable = [&](Json& document) { set_enabled(document, table.name, false); };
  save_fts_config(table, IfCorrupt::leave, disable, context);
}

void remove_fts_config(const TableRef& table, CallContext& context) {
  auto remove = [&](Json& document) { document.erase(table.name); };
  save_fts_config(table, IfCorrupt::leave, remove, context);
}

void rename_in_fts_config(const TableRef& table, std::string_view from, std::string_view to, CallContext& context) {
  const EntriesPtr entries = lookup_fts_config(*table.database);
  const auto entry = entries->find(table.name);
  if (entry == entries->end() || !entry->second.config.index_fields ||
      std::ranges::count(*entry->second.config.index_fields, from) == 0)
    return;
  auto rename = [&](Json& document) {
    if (!member(member(document, table.name), "index_fields").is_array()) return;
    for (Json& field : document[table.name]["index_fields"])
      if (field == Json(from)) field = to;
  };
  save_fts_config(table, IfCorrupt::leave, rename, context);
}

}  // namespace quorvane::fts
