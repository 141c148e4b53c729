// A ".stats" file is outside input: whatever it holds, queries give rows or an error.

#include "fuzz.h"

namespace quorvane::fuzz {
namespace {

/// The last bytes tie the file to one state of its table.
constexpr size_t kStampBytes = 16;

std::string make_table_and_stats() {
  run_sql("CREATE TABLE source (n INT, x DOUBLE, born DATE); INSERT INTO source VALUES (7, 1.5, '2024-03-05')");
  run_sql("CREATE TABLE t AS SELECT * FROM source; SELECT SUM(n) FROM t");
  return *read_file(scratch_directory() / "t.vrel.stats");
}

}  // namespace

std::vector<std::string> seeds() {
  const std::string stats = make_table_and_stats();
  return {stats.substr(0, stats.size() - kStampBytes)};
}

void run(std::string_view entries) {
  const std::string stats = make_table_and_stats();
  scratch_file("t.vrel.stats", std::string(entries) + stats.substr(stats.size() - kStampBytes));
  run_sql("INSERT INTO t VALUES (1, 2.5, NULL); SELECT COUNT(n), SUM(n), AVG(x), MIN(x), MAX(born) FROM t");
}

}  // namespace quorvane::fuzz
