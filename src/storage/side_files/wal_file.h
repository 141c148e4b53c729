// "{table file}.wal": the write-ahead log. It holds every small change that ".delta" cannot, until compaction.
//
//   header   "VRELWAL\0", u32 version 2, u64 the table's next id when the log began, u32 owner
//   record   u8 type, i64 seconds since 1970, u32 length, the payload, u32 CRC-32 of all that (none below version 2)
//
//   type  record     payload
//   1     insert     u64 id, row                     8   the same with u64 transaction behind the id
//   2     delete     u64 id                          9   likewise
//   3     marker     u64
//   4     batch      u64 first id, u32 n, n rows
//   5     Begin      u64 transaction; if it spans tables, u16 count, for each:  u16 length and path of its table file
//   6, 7  Commit, Abort   u64 transaction
//   10    update     u64 id, u64 transaction, u32 count, for each:  u16 length and column, u32 length and value
//
//   row      u32 count, for each:  u16 length and column, u8 tag, the bytes of a value without its tag
//            (0 NULL, 1 boolean, 2 i64, 3 f64, 4 text, 5 bytes or vector, 6 blob)
//
// Values are those of value_codec.h, with u8 tags and u32 lengths. The owner is 1 if the log is the only place that
// has its changes. With 0 it is a redo-only log, whose changes may have reached the other files too.
//
// A Commit closes the last Begin with its number. A multi-table transaction is decided by the Commit in the log of its
// first table. Its paths are relative to the directory of the log that holds them.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/arrow.h"
#include "base/bytes.h"
#include "base/function_ref.h"
#include "data/schema.h"
#include "storage/side_files/row_change.h"

namespace quorvane {

inline constexpr size_t kLogHeaderSize = 24;

struct LogHeader {
  bool has_checksums = true;
  bool owns_rows = true;
};

std::string encode_log_header(RowId next_id);

/// Takes the whole log. Returns nothing if it is empty because its header is cut short or its first page was lost.
/// Throws "Invalid WAL header" for anything else that is no header.
std::optional<LogHeader> parse_log_header(std::string_view bytes);

/// The contents of a Begin record.
struct LogTransaction {
  uint64_t number = 0;
  int64_t seconds = 0;
  std::vector<std::string> tables = {};  // Empty unless several tables take part.
};

/// Encodes the records of one transaction.
class LogEncoder {
 public:
  /// Starts with the Begin.
  explicit LogEncoder(const LogTransaction&);

  /// Takes rows that have the columns of the schema.
  void insert(std::span<const RowId>, const arrow::RecordBatch&, const TableSchema&);
  /// Takes an update or a deletion.
  void add(const RowChange&);

  /// Returns the records without their Commit.
  std::string finish() { return out_.finish(); }

 private:
  uint64_t number_;
  int64_t seconds_;
  ByteWriter out_;
};

/// Returns the Commit of a transaction. Its bytes are the same whoever writes them and when.
std::string encode_log_commit(const LogTransaction&);

/// Returns one batch record for rows with consecutive ids.
std::string encode_log_batch(RowId first, const arrow::RecordBatch&, const TableSchema&, int64_t seconds);

/// Returns the insert record of one row, which has a coerced value for each column.
std::string encode_log_insert(RowId, std::span<const Value>, const TableSchema&, int64_t seconds);

/// How a sequence of records ends. Offsets are relative to its start.
struct LogEnd {
  /// A transaction with a Begin but neither Commit nor Abort.
  struct Open {
    LogTransaction transaction;
    std::vector<RowChange> changes;
    size_t start;
  };

  size_t records = 0;
  size_t whole = 0;   // The first bad record starts here.
  std::string fault;  // What is wrong with that record; empty if there is none.
  std::optional<Open> open;
  std::vector<LogTransaction> multi_table;  // The multi-table transactions that have their Commit.
  RowIds uncommitted_inserts;               // The rows of transactions that were aborted or never closed.
};

/// Replays records up to the first bad one, and reports the committed changes in commit order. If a record starts at
/// `checkpoint`, the updates before it are skipped.
LogEnd read_log_records(std::string_view records, LogHeader, FunctionRef<void(RowChange&&)> report,
                        size_t checkpoint = 0);

/// Takes a log from its first bad record on, which starts at `offset` in the file. Tells damage from a torn tail: a
/// crash leaves nothing sound after a bad record, and a power cut does so only behind a page of zeros.
bool is_log_damaged(std::string_view rest, uint64_t offset, LogHeader);

}  // namespace quorvane
