// The table of contents of a table file. A file holds one for each change; its header names the live one.
//
//   u64 length, then the schema block
//   u32 count, for each group:  u64 offset, u64 length, u32 rows, u64 min id, u64 max id, u32 deleted rows
//   "ZMAP" u32 count, for each group:  u16 count, for each zone:  u16 column, 8 bytes min, 8 bytes max, u8 flags
//   "RCIX" u32 count, for each group:  u16 count, for each column:  u32 offset of its section in the group's body
//   u64 length of the footer up to the end of this line, "VRLFOOT\0"
//
// ZMAP and RCIX may be missing. If they list fewer groups than the directory, they skip the empty ones.
// The last line stands twice, except behind a table that was written whole.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "data/row_id.h"
#include "data/schema.h"
#include "storage/format/file_header.h"
#include "storage/format/zone_map.h"

namespace quorvane {

struct ColumnZone {
  uint16_t column;
  ZoneMap zone;

  bool operator==(const ColumnZone&) const = default;
};

/// What the footer says about one row group.
struct RowGroupMeta {
  uint64_t offset = 0;
  uint64_t length = 0;
  uint32_t rows = 0;  // Including the deleted ones.
  RowId min_id = {};
  RowId max_id = {};
  uint32_t deleted_count = 0;
  std::vector<ColumnZone> zones = {};
  std::vector<uint32_t> section_offsets = {};

  bool operator==(const RowGroupMeta&) const = default;
};

struct V4Footer {
  SchemaPtr schema;
  std::vector<RowGroupMeta> row_groups;  // In the order of the rows, which need not be that of their offsets.
};

enum class Trailer { once, twice };

std::string serialize_v4_footer(const V4Footer&, Trailer);

/// Parses the footer at the start of `bytes`. Schema and directory must be complete; the rest may be truncated.
V4Footer parse_v4_footer(std::string_view bytes);

/// Returns the header with the counts and the offset that make it name this footer.
TableFileHeader header_for(TableFileHeader, const V4Footer&, uint64_t footer_offset);

/// Throws unless the two agree on columns and rows, and all groups lie between them.
void validate_header_against_footer(const TableFileHeader&, const V4Footer&);

/// Searches a file backwards and returns the offset of the last complete footer whose groups are all in place.
std::optional<uint64_t> last_whole_footer(std::string_view file);

}  // namespace quorvane
