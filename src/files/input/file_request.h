// Which file to read and how: its format, the options that the user gave, and what the caller will do with the rows.
#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "data/row_selection.h"
#include "data/schema.h"

namespace quorvane {

enum class FileFormat { csv, json, parquet };

/// Keys and values in written order. Of several equal keys the first wins, and unknown keys are ignored.
using FileOptions = std::vector<std::pair<std::string, std::string>>;

/// What happens to a CSV row that has the wrong number of fields.
enum class BadLinePolicy : uint8_t { error, skip, warn };

struct FileRequest {
  std::string path;
  FileFormat format = FileFormat::csv;
  FileOptions options = {};
  /// The caller needs only this many leading rows, so nothing after them is read, not even for its types.
  uint64_t row_limit = kNoLimit;
  /// The table that an import fills, without columns if it is new; null for a query. Its columns are read as its types.
  SchemaPtr target = nullptr;

  const Column* target_column(std::string_view name) const;

  bool operator==(const FileRequest&) const = default;
};

/// Returns the request for FROM 'path', or throws if the extension names no format.
FileRequest read_file_by_extension(const std::string& path);

/// Returns the request for READ_CSV, READ_JSON or READ_PARQUET.
FileRequest run_read_table_function(std::string_view name, const std::string& path, const FileOptions&);

/// Returns the format for a FORMAT of COPY, which is in upper case.
std::optional<FileFormat> format_named(std::string_view word);

/// Compares in any letter case.
bool has_extension(std::string_view path, std::string_view extension);

/// Returns the value of the first option that has one of the keys.
std::optional<std::string_view> find_option(const FileOptions&, std::initializer_list<std::string_view> keys);

bool has_header(const FileOptions&);

/// Returns the value of `sep`, `delim` or `delimiter`, or the empty text.
std::string_view delimiter_option(const FileOptions&);

BadLinePolicy parse_bad_line_policy(const FileOptions&);

}  // namespace quorvane
