#include "storage/format/file_footer.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/error.h"
#include "storage/format/row_group.h"
#include "storage/format/schema_block.h"

namespace quorvane {
namespace {

constexpr std::string_view kMagic{"VRLFOOT\0", 8};
constexpr std::string_view kZonesTag = "ZMAP";
constexpr std::string_view kSectionsTag = "RCIX";
constexpr size_t kSmallestFooter = 20;
constexpr size_t kTrailerSize = 16;
constexpr size_t kZoneSize = 19;

void write_item(ByteWriter& out, uint32_t section_offset) { out.write<uint32_t>(section_offset); }

void write_item(ByteWriter& out, const ColumnZone& item) {
  out.write<uint16_t>(item.column);
  out.write<int64_t>(item.zone.min);
  out.write<int64_t>(item.zone.max);
  out.write<uint8_t>(item.zone.has_nulls | item.zone.is_float << 1);
}

void read_item(ByteReader& in, uint32_t& section_offset) { section_offset = in.read<uint32_t>(); }

void read_item(ByteReader& in, ColumnZone& item) {
  item = {in.read<uint16_t>(), {in.read<int64_t>(), in.read<int64_t>()}};
  const uint8_t flags = in.read<uint8_t>();
  item.zone.has_nulls = flags & 1;
  item.zone.is_float = flags & 2;
}

/// Writes a list for every group, also for those that have nothing to say, so that none can slip.
template <class Item>
void write_lists(ByteWriter& out, std::string_view tag, const std::vector<RowGroupMeta>& groups,
                 std::vector<Item> RowGroupMeta::*list) {
  if (std::ranges::all_of(groups, &std::vector<Item>::empty, list)) return;
  out.bytes(tag);
  out.write<uint32_t>(static_cast<uint32_t>(groups.size()));
  for (const RowGroupMeta& group : groups) {
    out.write<uint16_t>(static_cast<uint16_t>((group.*list).size()));
    for (const Item& item : group.*list) write_item(out, item);
  }
}

template <class Item>
void read_lists(ByteReader& in, std::string_view tag, size_t item_size, std::vector<RowGroupMeta>& groups,
                std::vector<Item> RowGroupMeta::*list) {
  if (!in.rest().starts_with(tag)) return;
  in.bytes(tag.size());
  const uint32_t count = in.read<uint32_t>();
  auto owner = groups.begin();
  for (uint32_t i = 0; i < count && in.left() >= sizeof(uint16_t); ++i) {
    const size_t stated = in.read<uint16_t>();
    std::vector<Item> items(std::min(stated, in.left() / item_size));
    for (Item& item : items) read_item(in, item);
    const bool is_cut = items.size() < stated;

    while (count < groups.size() && owner != groups.end() && owner->rows == 0) ++owner;
    if (count <= groups.size() && owner != groups.end()) (*owner++).*list = std::move(items);
    if (is_cut) in.bytes(in.left());
  }
}

/// Tells whether the footer at [offset, end) can be read and every group that it names has its head in place.
bool is_whole_footer(std::string_view file, uint64_t offset, uint64_t end) {
  try {
    V4Footer footer = parse_v4_footer(file.substr(offset, end - offset));
    validate_header_against_footer(header_for({}, footer, offset), footer);
    return std::ranges::all_of(footer.row_groups, [&](const RowGroupMeta& group) {
      RowGroupHead head = parse_row_group_head(file.substr(group.offset, group.length));
      return head.rows == group.rows && head.min_id == group.min_id && head.max_id == group.max_id;
    });
  } catch (const Error&) {
    return false;
  }
}

}  // namespace

std::string serialize_v4_footer(const V4Footer& footer, Trailer trailer) {
  ByteWriter out;
  out.sized_bytes<uint64_t>(serialize_table_schema(*footer.schema));
  out.write<uint32_t>(static_cast<uint32_t>(footer.row_groups.size()));
  for (const RowGroupMeta& group : footer.row_groups) {
    out.write<uint64_t>(group.offset);
    out.write<uint64_t>(group.length);
    out.write<uint32_t>(group.rows);
    out.write<RowId>(group.min_id);
    out.write<RowId>(group.max_id);
    out.write<uint32_t>(group.deleted_count);
  }
  write_lists(out, kZonesTag, footer.row_groups, &RowGroupMeta::zones);
  write_lists(out, kSectionsTag, footer.row_groups, &RowGroupMeta::section_offsets);

  const uint64_t length = out.size() + kTrailerSize;
  for (int i = 0; i < (trailer == Trailer::twice ? 2 : 1); ++i) {
    out.write<uint64_t>(length);
    out.bytes(kMagic);
  }
  return out.finish();
}

V4Footer parse_v4_footer(std::string_view bytes) {
  if (bytes.size() < kSmallestFooter) throw Error{ErrorKind::invalid_data, "V4 footer too small"};
  ByteReader in(bytes, "V4 footer: schema overflow");
  V4Footer footer{std::make_shared<TableSchema>(parse_table_schema(in.sized_bytes<uint64_t>()))};
  in.on_truncation("V4 footer: RG meta overflow");
  for (uint32_t count = in.read<uint32_t>(); count > 0; --count) {
    footer.row_groups.push_back({in.read<uint64_t>(), in.read<uint64_t>(), in.read<uint32_t>(), in.read<RowId>(),
                                 in.read<RowId>(), in.read<uint32_t>()});
  }
  in.on_truncation("V4 footer: zone map count truncated");
  read_lists(in, kZonesTag, kZoneSize, footer.row_groups, &RowGroupMeta::zones);
  if (in.left() >= kSectionsTag.size() + sizeof(uint32_t)) {
    read_lists(in, kSectionsTag, sizeof(uint32_t), footer.row_groups, &RowGroupMeta::section_offsets);
  }
  return footer;
}

TableFileHeader header_for(TableFileHeader header, const V4Footer& footer, uint64_t footer_offset) {
  header.live_rows = 0;
  for (const RowGroupMeta& group : footer.row_groups) header.live_rows += group.rows - group.deleted_count;
  header.column_count = static_cast<uint32_t>(footer.schema->columns.size());
  header.row_group_count = static_cast<uint32_t>(footer.row_groups.size());
  header.footer_offset = footer_offset;
  return header;
}

void validate_header_against_footer(const TableFileHeader& header, const V4Footer& footer) {
  const TableFileHeader expected = header_for(header, footer, header.footer_offset);
  if (header.column_count != expected.column_count) {
    throw Error{ErrorKind::invalid_data, "Corrupt Vrel file: header/footer column counts differ"};
  }
  if (header.live_rows != expected.live_rows ||
      std::ranges::any_of(footer.row_groups, [](const auto& group) { return group.deleted_count > group.rows; })) {
    throw Error{ErrorKind::invalid_data, "Corrupt Vrel file: header/footer row counts differ"};
  }
  for (const RowGroupMeta& group : footer.row_groups) {
    if (group.length > UINT64_MAX - group.offset) throw Error{ErrorKind::invalid_data, "Corrupt Vrel row-group bounds"};
    if (group.offset < kFileHeaderSize || group.offset + group.length > header.footer_offset) {
      throw Error{ErrorKind::invalid_data, "Corrupt Vrel file: row group lies outside the data region"};
    }
  }
}

std::optional<uint64_t> last_whole_footer(std::string_view file) {
  for (size_t magic = file.rfind(kMagic); magic != file.npos && magic > kFileHeaderSize + kTrailerSize;
       magic = file.rfind(kMagic, magic - 1)) {
    const uint64_t end = magic + kMagic.size();
    const std::string_view trailer = file.substr(end - kTrailerSize, kTrailerSize);
    const bool is_second = file.substr(0, end - kTrailerSize).ends_with(trailer);  // It would point too far.
    const uint64_t length = load<uint64_t>(trailer.data());
    if (!is_second && length <= end - kFileHeaderSize && is_whole_footer(file, end - length, end)) return end - length;
  }
  return std::nullopt;
}

}  // namespace quorvane
