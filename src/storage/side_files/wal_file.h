// "{table file}.wal": every small change that is more than plain rows.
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
// Values are those of value_codec.h, with u8 tags and u32 lengths. The owner is 1 if the log's rows live nowhere else;
// with 0 the log only repeats changes, which may have reached the other files too.
//
// A Commit closes the last Begin of its number. A transaction that spans tables is decided by the Commit in the log of
// the first; its paths start from the directory of the log that holds them.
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

/// Returns nothing for a header that is cut short, or throws "Invalid WAL header".
std::optional<LogHeader> parse_log_header(std::string_view bytes);

/// Is what a Begin says.
struct LogTransaction {
  uint64_t number = 0;
  int64_t seconds = 0;
  std::vector<std::string> tables = {};  // It is empty unless several take part.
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

/// Returns one record for rows whose ids follow each other.
std::string encode_log_batch(RowId first, const arrow::RecordBatch&, const TableSchema&, int64_t seconds);

/// Tells how a run of records ends. Offsets count from its start.
struct LogEnd {
  /// Is a transaction whose Begin nothing has closed.
  struct Open {
    LogTransaction transaction;
    std::vector<RowChange> changes;
    size_t start;
  };

  size_t records = 0;
  size_t whole = 0;  // The first bad record starts here.
  std::optional<Open> open;
  std::vector<LogTransaction> spanning;  // These span tables and have their Commit.
};

/// Reads records up to the first bad one, and reports the changes that have taken effect, in that order. If a record
/// starts at `skip_to`, those before it are passed over.
LogEnd read_log_records(std::string_view records, LogHeader, FunctionRef<void(RowChange&&)> report, size_t skip_to = 0);

}  // namespace quorvane
