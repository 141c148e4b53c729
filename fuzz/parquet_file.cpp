// A Parquet file is outside input: counting, querying and importing any bytes gives rows or an error.

#include "base/strings.h"
#include "fuzz.h"

namespace quorvane::fuzz {

std::vector<std::string> seeds() {
  const Path path = scratch_directory() / "seed.parquet";
  run_sql(
      concat("CREATE TABLE t (x DOUBLE, s TEXT, d DATE, b BOOLEAN, v FLOAT32_VECTOR); INSERT INTO t VALUES "
             "(2.5, 'a', '2024-01-02', TRUE, '[1, 2]'), (NULL, 'a', NULL, NULL, NULL); COPY t TO '",
             path.native(), '\''));
  return {*read_file(path)};
}

void run(std::string_view bytes) {
  const std::string file = concat('\'', scratch_file("f.parquet", bytes).native(), '\'');
  run_sql(concat("SELECT * FROM ", file, "; COPY t FROM ", file, "; SELECT COUNT(*) FROM ", file,
                 " WHERE x > 1; SELECT s FROM ", file, " WHERE _id = 2"));
}

}  // namespace quorvane::fuzz
