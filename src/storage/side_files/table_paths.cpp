#include "storage/side_files/table_paths.h"

#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include "base/error.h"
#include "storage/format/blob_store.h"
#include "storage/format/column_stats.h"

namespace quorvane {
namespace {

bool stays_in_file_names(UChar32 character) {
  if (character < 0x80) return is_ascii_letter(character) || is_ascii_digit(character) || character == '-';
  return u_hasBinaryProperty(character, UCHAR_ALPHABETIC) || (U_GET_GC_MASK(character) & U_GC_N_MASK);
}

}  // namespace

std::string sanitized_file_name(std::string_view name) {
  std::string stem;
  for (size_t start = 0, end = 0; end < name.size(); start = end) {
    UChar32 character;
    U8_NEXT_UNSAFE(name.data(), end, character);
    stem += stays_in_file_names(character) ? name.substr(start, end - start) : "_";
  }
  return stem;
}

bool is_table_name(std::string_view name) {
  return !name.empty() && name.size() <= kLongestTableName && name.find('/') == name.npos &&
         name.find('\0') == name.npos && is_utf8(name);
}

void require_table_name(std::string_view name) {
  if (!is_table_name(name))
    throw Error{ErrorKind::invalid_input, "Invalid table name '", name.substr(0, name.find('\0')),
                "': use 1 to 128 bytes, without '/' or NUL"};
}

std::string table_file_stem(const Path& directory, std::string_view name) {
  require_table_name(name);
  std::string stem = sanitized_file_name(name);
  return stem != name && file_stamp(directory / concat(name, kTableExtension)) ? std::string(name) : stem;
}

Path table_file_path(const Path& directory, std::string_view name) {
  return directory / concat(table_file_stem(directory, name), kTableExtension);
}

void remove_side_files(const Path& table) {
  const TablePaths paths(table);
  for (const Path& file : {paths.delta, meta_file_of(paths.delta), paths.log, meta_file_of(paths.log), paths.store,
                           beside(paths.store, ".tmp"), beside(table, ".tmp"), column_stats_path(table),
                           beside(table, ".cbo_stats"), beside(table, ".plan_feedback")})
    if (file_stamp(file)) remove_file(file);
  BlobStore(table).cut_back_to({});
}

}  // namespace quorvane
