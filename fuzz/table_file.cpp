// A table file is outside input: reading a damaged one gives rows or an error.

#include "fuzz.h"

namespace quorvane::fuzz {

std::vector<std::string> seeds() {
  run_sql(
      "CREATE TABLE t AS WITH RECURSIVE c(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM c WHERE n < 70) "
      "SELECT n, n * 0.5 AS x, 1.5 * MOD(n, 3) AS few, IF(n > 9, TRUE, FALSE) AS flag, CONCAT('a', n) AS name, "
      "IF(n > 5, 'Oslo', NULL) AS city FROM c");
  return {*read_file(scratch_directory() / "t.vrel")};
}

void run(std::string_view bytes) {
  scratch_file("t.vrel", bytes);
  run_sql("SELECT * FROM t; SELECT * FROM t WHERE _id = 3; SELECT * FROM t WHERE n > 5 AND city = 'Oslo' ORDER BY x");
  run_sql("SELECT city, COUNT(DISTINCT name), SUM(few), MAX(n) FROM t WHERE name LIKE '%1%' GROUP BY city");
}

}  // namespace quorvane::fuzz
