// "fts_config.json" in a database's folder says which tables have a full-text index. An in-memory database keeps the
// same document in memory.
//
//   {"note":{"config":{"cache_size":10000,"lazy_load":false},"enabled":true,"index_fields":["title","body"]}}
//
// Reading is forgiving: a file that is missing, unreadable or not JSON has no entries, and a member of the wrong type
// has its default. Changes are made under the catalog's lock, and keep whatever they don't understand.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "storage/table/database.h"

namespace quorvane::fts {

inline constexpr std::string_view kConfigFile = "fts_config.json";
inline constexpr std::string_view kIndexFolder = "fts_indexes";

/// The names of the columns to index, or nothing for all text columns.
using IndexFields = std::optional<std::vector<std::string>>;

struct FtsConfig {
  static constexpr uint64_t kDefaultCacheSize = 10'000;

  IndexFields index_fields = std::nullopt;
  bool lazy_load = false;                   // Map the index file instead of reading and checking it.
  uint64_t cache_size = kDefaultCacheSize;  // The decoded posting lists that a mapped file keeps.

  std::optional<size_t> lazy_cache_size() const { return lazy_load ? std::optional(cache_size) : std::nullopt; }
};

struct FtsEntry {
  bool enabled = false;
  FtsConfig config;
  int64_t listed_cache_size = FtsConfig::kDefaultCacheSize;  // As it is written, also if negative.
  std::string json;
};

using FtsEntries = std::map<std::string, FtsEntry, std::less<>>;

/// Returns the entries by table name. While the file is unchanged this costs one `stat`.
std::shared_ptr<const FtsEntries> lookup_fts_config(Database&);

bool is_fts_enabled(Database&, std::string_view table);

// These two throw "Corrupt fts_config.json" if the document is JSON but no object.

/// Replaces the table's entry by an enabled one.
void register_fts_index_config(const TableRef&, const FtsConfig&, CallContext&);
/// Adds a default entry if the table has none.
void enable_fts_config(const TableRef&, CallContext&);

void disable_fts_config(const TableRef&, CallContext&);
void remove_fts_config(const TableRef&, CallContext&);
void rename_in_fts_config(const TableRef&, std::string_view from, std::string_view to, CallContext&);

}  // namespace quorvane::fts
