// The first 256 bytes of a table file: the only ones that are ever written twice.
//
//    0  "VRELV3\0\0"             32  three u64, reserved       76  u64 footer offset
//    8  u32 version              56  u64 created, seconds      84  u32 row group count
//   12  u32 flags                64  u64 the same again        88  zeros
//   16  u64 live rows            72  u32 CRC-32 of bytes 0-71
//   24  u32 column count
//   28  u32 rows per row group
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "storage/format/block_compression.h"

namespace quorvane {

inline constexpr size_t kFileHeaderSize = 256;
inline constexpr uint32_t kRowsPerGroup = 65536;

// The flags: the codec for new groups, and which side files have been compacted already, so readers ignore them.
inline constexpr uint32_t kCodecFlags = 3;
inline constexpr uint32_t kDeltaCompactedFlag = 1 << 8;
inline constexpr uint32_t kLogCompactedFlag = 1 << 9;

struct TableFileHeader {
  uint32_t version = 4;
  uint32_t flags = 0;
  uint64_t live_rows = 0;
  uint32_t column_count = 0;
  uint32_t rows_per_row_group = kRowsPerGroup;
  uint64_t created_secs = 0;
  uint64_t modified_secs = 0;
  uint64_t footer_offset = 0;
  uint32_t row_group_count = 0;

  BlockCodec codec() const { return (flags & kCodecFlags) == 3 ? BlockCodec::none : BlockCodec(flags & kCodecFlags); }
  bool operator==(const TableFileHeader&) const = default;
};

std::string serialize_file_header(const TableFileHeader&);

/// Reads the header from the start of a file, or throws if the file is too short, no table file, or damaged there.
TableFileHeader parse_file_header(std::string_view bytes);

}  // namespace quorvane
