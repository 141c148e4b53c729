// The paths of a table's files, and the mapping from table names to file names.
#pragma once

#include <string>
#include <string_view>

#include "base/file.h"

namespace quorvane {

inline constexpr std::string_view kTableExtension = ".vrel";
inline constexpr size_t kLongestTableName = 128;

/// Tells whether a table can have this name: 1 to 128 bytes of UTF-8, without "/" and NUL.
bool is_table_name(std::string_view);
/// Throws, as invalid input, if not.
void require_table_name(std::string_view);

/// Keeps the letters and digits of any script and "-", and turns every other character of a UTF-8 text into "_".
std::string sanitized_file_name(std::string_view);

/// Returns the file name of a table, without its extension. If a file is named exactly after the table, that is it;
/// otherwise it is the sanitized name. Throws if no table can have the name.
std::string table_file_stem(const Path& directory, std::string_view name);

Path table_file_path(const Path& directory, std::string_view name);

/// Returns the path with `suffix` appended after its extension.
inline Path beside(const Path& file, std::string_view suffix) { return Path(file) += suffix; }

/// Returns the file in which other programs note how far ".delta" or ".wal" is valid.
inline Path meta_file_of(const Path& side_file) { return beside(side_file, ".meta"); }

struct TablePaths {
  explicit TablePaths(const Path& table_file) : table(table_file) {}

  Path table;
  Path delta = beside(table, ".delta");
  Path log = beside(table, ".wal");
  Path store = beside(table, ".deltastore");
};

/// Removes the side files, statistics and blobs of a table. The lock file stays.
void remove_side_files(const Path& table);

}  // namespace quorvane
