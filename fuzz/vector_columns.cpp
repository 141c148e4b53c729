// A search reads vectors where they lie in the file, with SIMD loads: in a damaged file it gives hits or an error.

#include "base/strings.h"
#include "fuzz.h"

namespace quorvane::fuzz {

std::vector<std::string> seeds() {
  std::vector<std::string> files;
  for (std::string_view type :
       {"VECTOR", "FLOAT32_VECTOR", "FLOAT16_VECTOR", "UINT8_VECTOR", "BIT1_VECTOR", "TURBOQUANT3_VECTOR"}) {
    // So many rows get a sketch, and dropping a column moves them into a row group.
    run_sql(concat("DROP TABLE IF EXISTS t; CREATE TABLE t (v ", type, ", spare INT); INSERT INTO t (v) ",
                   "WITH RECURSIVE c(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM c WHERE n < 270) ",
                   "SELECT IF(n = 9, NULL, CONCAT('[', n, ', 1, -2]')) FROM c; ALTER TABLE t DROP COLUMN spare"));
    files.push_back(*read_file(scratch_directory() / "t.vrel"));
  }
  return files;
}

void run(std::string_view bytes) {
  scratch_file("t.vrel", bytes);
  for (std::string_view metric : {"l1", "l2", "cosine"})
    run_sql(concat("SELECT explode_rename(topk_distance(v, [1, 2, 3], 5, '", metric, "'), 'id', 'd') FROM t"));
  run_sql("SELECT L2_DISTANCE(v, [1, 2, 3]), VECTOR_TO_STRING(v) FROM t");
}

}  // namespace quorvane::fuzz
