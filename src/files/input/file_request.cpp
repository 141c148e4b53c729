#include "files/input/file_request.h"

#include <algorithm>

#include "base/error.h"

namespace quorvane {
namespace {

struct Extension {
  std::string_view suffix;
  FileFormat format;
  const char* delimiter = nullptr;
};

constexpr Extension kExtensions[] = {
    {".csv.gz", FileFormat::csv},    {".csv.gzip", FileFormat::csv},    {".csv", FileFormat::csv},
    {".tsv", FileFormat::csv, "\t"}, {".txt", FileFormat::csv, "auto"}, {".json", FileFormat::json},
    {".jsonl", FileFormat::json},    {".ndjson", FileFormat::json},     {".parquet", FileFormat::parquet},
};

}  // namespace

const Column* FileRequest::target_column(std::string_view name) const {
  const auto position = target ? target->column_index_by_name(name) : std::nullopt;
  return position ? &target->columns[*position] : nullptr;
}

FileRequest read_file_by_extension(const std::string& path) {
  for (const auto& [suffix, format, delimiter] : kExtensions)
    if (has_extension(path, suffix))
      return {path, format, delimiter ? FileOptions{{"delimiter", delimiter}} : FileOptions{}};
  throw Error{ErrorKind::unsupported, "Unsupported file format for '", path,
              "'. Supported: .csv, .tsv, .txt, .json, .jsonl, .ndjson, .parquet, .csv.gz"};
}

FileRequest run_read_table_function(std::string_view name, const std::string& path, const FileOptions& options) {
  const std::string function = ascii_upper(name);
  if (function == "READ_CSV") return {path, FileFormat::csv, options};
  if (function == "READ_JSON") return {path, FileFormat::json};
  if (function == "READ_PARQUET") return {path, FileFormat::parquet, options};
  throw Error{ErrorKind::unsupported, "Unknown table function: ", function};
}

std::optional<FileFormat> format_named(std::string_view word) {
  if (word == "CSV" || word == "TSV") return FileFormat::csv;
  if (word == "JSON" || word == "JSONL" || word == "NDJSON") return FileFormat::json;
  if (word == "PARQUET") return FileFormat::parquet;
  return std::nullopt;
}

bool has_extension(std::string_view path, std::string_view extension) { return ascii_lower(path).ends_with(extension); }

std::optional<std::string_view> find_option(const FileOptions& options, std::initializer_list<std::string_view> keys) {
  for (const auto& [key, value] : options)
    if (std::ranges::count(keys, key)) return value;
  return std::nullopt;
}

bool has_header(const FileOptions& options) {
  const std::string_view value = find_option(options, {"header"}).value_or("");
  return value != "0" && !equals_ignoring_case(value, "false");
}

std::string_view delimiter_option(const FileOptions& options) {
  return find_option(options, {"sep", "delim", "delimiter"}).value_or("");
}

BadLinePolicy parse_bad_line_policy(const FileOptions& options) {
  for (const auto& [key, value] : options)
    if (equals_ignoring_case(key, "ignore_errors") && (value == "1" || equals_ignoring_case(value, "true")))
      return BadLinePolicy::skip;
  for (const auto& [key, value] : options) {
    if (!equals_ignoring_case(key, "on_bad_lines")) continue;
    if (equals_ignoring_case(value, "error")) return BadLinePolicy::error;
    if (equals_ignoring_case(value, "skip")) return BadLinePolicy::skip;
    if (equals_ignoring_case(value, "warn")) return BadLinePolicy::warn;
    throw Error{ErrorKind::invalid_input, "on_bad_lines must be 'error', 'skip', or 'warn'"};
  }
  return BadLinePolicy::error;
}

}  // namespace quorvane
