// The files of a table's indexes, in the folder "indexes" of its database. Numbers are little-endian; a text or a list
// is a u64 count and its elements. There is no magic and no checksum.
//
//   {table}.idxcat               list of definitions:
//                                  text name, text name again, text first column, u32 kind (0 B-tree, 1 hash),
//                                  u8 unique, u32 DataType of the first column, i64 second of creation,
//                                  list of texts: all columns (empty: only the first), u8 1 if there are several
//
//   {table}_{name}.btidx         text first column, u8 unique,
//   {table}_{name}.hashidx       list of (key, list of u64 row ids), u64 number of row ids
//
//   a key                        u32 kind, then for 0 NULL nothing, 1 boolean u8, 2 i64, 3 u64, 4 f64, 5 text,
//                                6 list of bytes, 7 several columns: u8 1 and a list of keys
//
// The catalog is authoritative. The other files are checkpoints, which can be rebuilt from the table's columns.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/file.h"
#include "data/schema.h"
#include "storage/index/index_entries.h"

namespace quorvane {

enum class IndexKind : uint32_t { btree, hash };

struct IndexDefinition {
  std::string name;
  std::vector<std::string> columns;  // There is at least one.
  IndexKind kind = IndexKind::hash;
  bool unique = false;
  DataType data_type = DataType::null;
  int64_t created_at = 0;
  bool has_legacy_keys = false;  // It has several columns and cannot be searched until it is rebuilt.

  bool operator==(const IndexDefinition&) const = default;
};

using IndexDefinitions = std::vector<IndexDefinition>;

// All paths are derived from the path of the table file.

Path index_catalog_path(const Path& table);
/// Throws if the name of the index cannot be part of a file's.
Path index_file_path(const Path& table, const IndexDefinition&);
/// Returns the path of the marker file that exists while the checkpoints lag behind the table.
Path stale_marker_path(const Path& table);

/// Returns no definitions if there is no catalog, and throws if there is one that cannot be understood.
IndexDefinitions read_index_catalog(const Path& table);
void write_index_catalog(const Path& table, const IndexDefinitions&);

/// Tells whether an index of another table of the database has the file that this one would get.
bool is_index_file_taken(const Path& table, const IndexDefinition&);

/// Returns nothing if the file is missing or damaged, or if its keys aren't of the given kinds, one for each column.
std::optional<IndexRun> read_index_file(const Path& table, const IndexDefinition&, std::span<const ValueKind>);
void write_index_file(const Path& table, const IndexDefinition&, const IndexRun&, Sync, CallContext&);

/// Removes the catalog, the files that it names, and the marker.
void remove_index_files(const Path& table);

/// Syncs the checkpoints that were written without a sync.
void sync_index_files(const Path& table);

}  // namespace quorvane
