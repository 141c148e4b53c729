// A JSON file is outside input: counting, querying and importing any bytes gives rows or an error.

#include "base/strings.h"
#include "files/input/input_file.h"
#include "fuzz.h"

namespace quorvane::fuzz {

std::vector<std::string> seeds() {
  return {"{\"x\": -2.5e1, \"s\": \"\\u00e9\\n\", \"b\": [0, 255]}\n{\"x\": 1, \"v\": [1, 2], \"o\": {\"x\": null}}\n",
          R"([{"x": 1, "d": "2024-01-02"}, {"x": 2, "s": true}])",
          R"({"columns": ["x", "s"], "data": [[1, "a"], [2]]})",
          R"({"x": {"0": 1, "1": 2}, "s": {"1": "a", "0": null}})"};
}

void run(std::string_view text) {
  set_text_morsel_bytes(24);
  const std::string file = concat('\'', scratch_file("f.json", text).native(), '\'');
  run_sql(concat("SELECT COUNT(*) FROM read_json(", file, ") WHERE x > 1; SELECT * FROM ", file,
                 "; CREATE TABLE t (x INT, d DATE, b BLOB, v FLOAT32_VECTOR); COPY t FROM ", file));
}

}  // namespace quorvane::fuzz
