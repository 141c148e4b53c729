// "{table}.afts.wal": the write-ahead log of the changes since the index file was written. It holds analysed documents,
// so replaying it needs no analyzer. Numbers are little-endian.
//
//   frame    u32 length of the record, u32 CRC-32 of the record, the record
//   record   u32 0 (upsert), u64 id, u64 count of terms; for each: u64 length, the bytes;
//            u64 count of tokens; for each: u32 number of its term, or 0 between columns
//            or: u32 1 (remove), u64 id
#pragma once

#include <optional>

#include "fts/index_state.h"

namespace quorvane::fts {

inline constexpr size_t kFrameHeaderBytes = 8;

/// Appends a frame whose record `write_record` writes, and returns the length of the record.
size_t write_frame(ByteWriter&, FunctionRef<void()> write_record);

enum class Checksum : bool { trust, verify };

/// Returns the record of the frame that the bytes start with, or nothing if that is incomplete or damaged.
std::optional<std::string_view> read_frame(std::string_view bytes, Checksum = Checksum::verify);

/// Returns the frames for the documents and removals of a change, or nothing if a record would exceed 64 MiB.
std::optional<std::string> encode_fts_wal(const IndexChange&, CallContext&);

/// Returns the length of the log up to its first frame that is incomplete, damaged or undecodable.
size_t sound_length_of_fts_wal(std::string_view log);

/// Returns the combined effect of a log's sound frames.
IndexChange replay_fts_wal(std::string_view log, CallContext&);

}  // namespace quorvane::fts
