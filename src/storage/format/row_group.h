// A row group: a head of 32 bytes, then a body, which may be compressed as one block.
//
//   head   "VRLG", u32 rows, u32 columns, u64 min id, u64 max id,
//          u8 block codec, u8 1 if the chunks have tags, u8 1 if the ids are implicit, u8 0
//   body   a u64 id for each row, unless they are implicit: min id + row
//          a bit for each row, set if it is deleted
//          a section for each column: a bit for each row, set if it is NULL, then the column's chunk
//
// Bits come lowest first and fill whole bytes. Columns for which the body has no section left are NULL.
// An empty group is its head alone. Readers take rows and ids from the footer, not from the head.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/arrow.h"
#include "data/schema.h"
#include "storage/format/block_compression.h"
#include "storage/format/file_footer.h"
#include "storage/format/segment.h"

namespace quorvane {

inline constexpr size_t kRowGroupHeadSize = 32;

struct RowGroupHead {
  uint32_t rows = 0;
  uint32_t columns = 0;
  RowId min_id = {};
  RowId max_id = {};
  BlockCodec codec = BlockCodec::none;
  bool tagged = true;
  bool implicit_ids = false;
};

std::string serialize_row_group_head(const RowGroupHead&);

/// Reads the head that starts a group's bytes, or throws.
RowGroupHead parse_row_group_head(std::string_view group);

struct EncodedRowGroup {
  RowGroupHead head;
  std::vector<BufferPtr> body;  // The parts of the body, in order.
  RowGroupMeta meta;            // Its offset is not set yet.
};

struct RowGroupOptions {
  BlockCodec codec = BlockCodec::none;
  bool allow_implicit_ids = false;
};

/// Returns an upper bound for the body of a group with these rows: `_id`, then columns of the schema, in any form.
uint64_t max_body_size(const arrow::RecordBatch&, const TableSchema&);

/// Encodes at least one row: `_id`, then every column of the schema in its stored form.
EncodedRowGroup encode_row_group(const arrow::RecordBatch&, const TableSchema&, RowGroupOptions);

/// Tells whether a stored group is uncompressed and has a section, at a known place, for each of these columns.
bool can_replace_sections(std::string_view group, const RowGroupMeta&, std::span<const int> columns);

/// Returns such a group with the sections of `fresh`, an uncompressed group of the same rows and just these ascending
/// columns, in the place of its own. Its other bytes are borrowed, not decoded.
EncodedRowGroup replace_sections(const BufferPtr& group, const RowGroupMeta&, std::span<const int> columns,
                                 const EncodedRowGroup& fresh);

/// Returns the segment of a group without touching its bytes, which have kSpareBytes behind them.
SegmentPtr open_row_group(BufferPtr group, RowGroupMeta, SchemaPtr, std::shared_ptr<const BlobStore>);

}  // namespace quorvane
