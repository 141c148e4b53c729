// Any text is safe to parse, and the tree of an accepted one can be printed and stored. Any text has a signature,
// and one whose signature can be executed is a statement that the parser accepts.

#include "base/assert.h"
#include "fuzz.h"
#include "query/ast/json.h"
#include "query/ast/print.h"
#include "query/parser/parse.h"
#include "query/session/statement_cache.h"

namespace quorvane::fuzz {

std::vector<std::string> seeds() {
  return {
      "SELECT DISTINCT a, SUM(b * 2) AS s FROM t x LEFT JOIN u ON x.k = u.k WHERE c LIKE 'a%' AND d IN (1, 2.5) "
      "GROUP BY a HAVING COUNT(*) > 1 ORDER BY s DESC NULLS FIRST LIMIT 3 OFFSET 1",
      "WITH RECURSIVE c(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM c WHERE n < 9) SELECT * FROM c EXCEPT SELECT 2",
      "SELECT CASE WHEN a BETWEEN 1 AND 2 THEN CAST(b AS INT) END, RANK() OVER (PARTITION BY a ORDER BY b) FROM t "
      "LATERAL VIEW EXPLODE(SPLIT(s, ',')) e AS w WHERE EXISTS (SELECT 1 FROM u WHERE u.k = t.k) -- done",
      "SELECT * FROM t WHERE _id = 7",
      "SELECT a, t.b FROM t WHERE a >= -1.5 LIMIT 3 OFFSET 1;",
      "UPDATE d.t SET a = 1 WHERE b BETWEEN 2 AND 3",
      "CREATE TABLE t (k INT PRIMARY KEY AUTOINCREMENT, a TEXT DEFAULT 'x' CHECK (a <> ''), r INT REFERENCES u (k))",
      "BEGIN; INSERT INTO t VALUES (1, [1, 2]) ON CONFLICT (k) DO UPDATE SET a = excluded.a; SAVEPOINT s; COMMIT",
      "UPDATE t SET a = -5 WHERE b IS NOT NULL; DELETE FROM t; ALTER TABLE t ADD COLUMN c DATE; DROP VIEW v",
      "EXPLAIN ANALYZE SELECT * FROM topk_distance(v, [1, 0], 2, 'l2'); COPY t TO 'a.csv' (FORMAT CSV, HEADER)",
  };
}

void run(std::string_view text) {
  const SqlText classified(text);
  if (const QuerySignature& signature = classified.signature();
      signature.is_plain_read() || signature.is_lookup || signature.write) {
    [&]() noexcept { QV_ASSERT(sql::parse_sql_statements(text).size() == 1); }();
  }
  for (const sql::SqlStatement& statement : sql::parse_sql_statements(text)) {
    sql::debug_text(statement);
    sql::statement_from_json(sql::to_json(statement));
  }
}

}  // namespace quorvane::fuzz
