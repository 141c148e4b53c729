// "{table}.afts": an inverted index with the token lists of its documents. Numbers are little-endian, nothing is
// aligned, offsets count from the start of the file, and sets are Roaring sets.
//
//   header      "VRELFTS1", u32 version 3, u32 analyzer version, u64 count of terms,
//               u64 offsets of the directory (72), the terms, the postings, the documents, the tokens and the checksum
//   directory   for each term, in byte order: u64 offset, u32 length, u32 term id,
//               u64 offset of its posting, u64 length, u32 codec 0, u32 0;
//               or, if it has one document: u64 that id, u64 0, u32 codec 1, u32 0
//   terms       their bytes
//   postings    for each term of codec 0, the set of its documents
//   documents   u64 length, the set of all documents
//   tokens      u64 count of documents; for each: u64 id, u32 count of tokens, u32 term ids (0 between columns)
//   checksum    u32 CRC-32 of all that
//
// Version 2 is only read. After the count of terms it has, for each term: u32 length, the bytes, u32 term id, u64
// length, the set of its documents. Documents, tokens and checksum follow as above.
#pragma once

#include <optional>

#include "base/bytes.h"
#include "base/function_ref.h"
#include "fts/documents.h"
#include "fts/shared_bytes.h"

namespace quorvane::fts {

inline constexpr size_t kChecksumBytes = 4;
inline constexpr size_t kTokenRecordHeaderBytes = 12;

struct IndexFileHeader {
  char magic[8] = {'V', 'R', 'E', 'L', 'F', 'T', 'S', '1'};
  uint32_t version = 3;
  uint32_t analyzer_version;
  uint64_t term_count;
  uint64_t term_dir_offset;
  uint64_t term_data_offset;
  uint64_t posting_data_offset;
  uint64_t doc_bitmap_offset;
  uint64_t token_section_offset;
  uint64_t data_end;
};

enum class PostingCodec : uint32_t { set, single_document };

struct TermDirectoryEntry {
  uint64_t term_offset;
  uint32_t term_len;
  uint32_t term_id;
  uint64_t posting_offset;
  uint64_t posting_len;
  PostingCodec posting_codec;
  uint32_t reserved = 0;
};

static_assert(sizeof(IndexFileHeader) == 72 && sizeof(TermDirectoryEntry) == 40);

/// A term and its documents, to be written.
struct TermEntry {
  std::string_view term;
  uint32_t term_id;
  std::string_view set = {};  // Empty if the term has a single document.
  DocId single_document = 0;
};

/// Lays out a file of version 3 in memory. The terms are in byte order, and `write_tokens` fills the `token_bytes` of
/// the token section. The checksum is left 0, since most layers never become a file.
SharedBytes lay_out_index_file(std::span<const TermEntry>, std::string_view document_set, uint64_t token_bytes,
                               FunctionRef<void(char*)> write_tokens);

/// Returns the checksum that belongs at the end of the file.
uint32_t compute_index_checksum(std::string_view file);
uint32_t stored_index_checksum(std::string_view file);

/// Returns the file in version 3, after checking its header and term directory, and its checksum unless that is left to
/// `lazy_load`. Every fault is an index error; `path` only serves its message.
SharedBytes read_index_file(SharedBytes file, const Path& path, bool lazy_load);

}  // namespace quorvane::fts
