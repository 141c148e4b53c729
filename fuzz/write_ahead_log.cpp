// A write-ahead log is outside input: replaying a damaged one, and recovering from it, gives rows or an error.

#include "base/bytes.h"
#include "fuzz.h"
#include "storage/side_files/wal_file.h"

namespace quorvane::fuzz {
namespace {

std::string table_file;

/// Rewrites a log in version 1. With checksums, nearly every mutation would be refused before it is decoded.
std::string without_checksums(std::string_view log) {
  constexpr size_t kVersionOffset = 8, kRecordHeadSize = 13, kChecksumSize = 4;
  std::string plain(log.substr(0, kLogHeaderSize));
  plain[kVersionOffset] = 1;
  for (log.remove_prefix(kLogHeaderSize); !log.empty();) {
    const size_t size = kRecordHeadSize + load<uint32_t>(log.data() + kRecordHeadSize - sizeof(uint32_t));
    plain += log.substr(0, size);
    log.remove_prefix(size + kChecksumSize);
  }
  return plain;
}

}  // namespace

std::vector<std::string> seeds() {
  run_sql("CREATE TABLE t AS SELECT 1 AS n, 2.5 AS x, 'a' AS s");
  table_file = *read_file(scratch_directory() / "t.vrel");
  run_sql(
      "INSERT INTO t VALUES (2, NULL, 'b'), (3, 1.5, NULL); UPDATE t SET s = 'c' WHERE n = 1; "
      "BEGIN; DELETE FROM t WHERE n = 2; INSERT INTO t VALUES (4, 4.5, 'd'); COMMIT");
  const std::string log = *read_file(scratch_directory() / "t.vrel.wal");
  return {log, without_checksums(log)};
}

void run(std::string_view log) {
  scratch_file("t.vrel", table_file);
  scratch_file("t.vrel.wal", log);
  run_sql("SELECT * FROM t; INSERT INTO t VALUES (9, NULL, 'z'); SELECT * FROM t");
}

}  // namespace quorvane::fuzz
