// "{table}.afts.{checksum of the index file, 8 hex digits}.rows": which rows the index file and its log reflect. It is
// framed like the log. The first record lists the rows of the index file, and each flush appends one, which commits its
// frames.
//
//   record   u64 length of the log, u64 incarnation of the table,
//            u64 count of indexed columns; for each: u64 length, the name;
//            u64 length, the table's version (empty if unknown);
//            to the end, for each changed row by ascending id: u64 id, u64 hash of its indexed text (0: deleted)
#pragma once

#include "fts/wal.h"

namespace quorvane::fts {

/// The state of a table that an index reflects.
struct TableVersion {
  uint64_t incarnation = 0;
  std::vector<std::string> columns;
  std::string version;

  bool operator==(const TableVersion&) const = default;
};

struct RowsRecord {
  uint64_t log_length;
  TableVersion table;
  std::string_view rows;  // RowHash structs.
  size_t end = 0;         // Where its frame ends, once it is read.
};

std::string encode_rows_record(const RowsRecord&);

/// Returns the records up to the first that is incomplete or damaged. They borrow from the bytes. `first` says whether
/// the first record, which may be large, is checked.
std::vector<RowsRecord> read_rows_records(std::string_view bytes, Checksum first = Checksum::verify);

}  // namespace quorvane::fts
