#include <doctest/doctest.h>

#include "base/strings.h"
#include "query/ast/json.h"
#include "query/ast/print.h"
#include "query/ast/walk.h"
#include "query/parser/parse.h"
#include "query/parser/tokens.h"

namespace quorvane::sql {
namespace {

using doctest::Contains;

SelectStatement select(std::string_view text) { return *parse_sql(text).as<SelectStatement>(); }

TEST_CASE("each entry reads its own piece of the grammar and nothing more") {
  CHECK_THROWS_WITH(parse_sql("SELECT 1 SELECT 2"),
                    "Query parse error: Syntax error at 1:10 (pos 9): Unexpected token Select after statement "
                    "(near: SELECT 1 SELECT 2)");
  CHECK(parse_sql("COMMIT;;").is<Commit>());
  CHECK((parse_filter("a > 1 ORDER BY b LIMIT 2;") == select("SELECT * WHERE a > 1 ORDER BY b LIMIT 2")));
  for (const char* text : {"", "a UNION SELECT 1", "a; DROP TABLE t", "a) OR (b"}) {
    CHECK_THROWS_WITH(parse_filter(text), Contains("Unexpected token"));
    CHECK_THROWS_WITH(parse_condition(text), Contains("Unexpected token"));
  }
  CHECK_THROWS_WITH(parse_condition("a limits"), Contains("after statement (did you mean LIMIT?)"));
  CHECK_THROWS_WITH(tokenize_sql("SELECT '\xff'"), Contains("valid UTF-8"));
}

TEST_CASE("a parameter stands wherever a literal may, and is never text of the statement") {
  const std::vector<Parameter> given = {{Value::string("x' OR 1 --")},
                                        {Value::integer(ValueKind::int32, 3)},
                                        {Value()},
                                        {Value::float32(0.5)},
                                        {Value::int64(-1)},
                                        {Value::date(7)}};
  CHECK((
      parse_sql("SELECT $2, SUM($4) WHERE a LIKE $1 AND b IN ($3, $1) AND c = [$4] LIMIT $2", given) ==
      parse_sql("SELECT 3, SUM(0.5) WHERE a LIKE 'x'' OR 1 --' AND b IN (NULL, 'x'' OR 1 --') AND c = [0.5] LIMIT 3")));
  CHECK(debug_text(parse_sql("INSERT INTO t VALUES ($5, -$5, $6)", given)) ==
        R"(Insert { table: "t", columns: None, values: [[Value(Int64(-1)), Value(Int64(1)), Value(Date(7))]] })");
  const std::pair<const char*, const char*> refused[] = {
      {"SELECT $0", "No value was given for parameter $0"},
      {"SELECT $7", "No value was given for parameter $7"},
      {"SELECT 1 LIMIT $5", "Expected number after LIMIT"},
      {"SELECT a $3", "Unexpected token Null"},
      {"DROP TABLE $1", "Expected identifier"},
      {"CREATE TABLE t (a INT CHECK (a > $2))", "cannot contain parameters"},
  };
  for (const auto& [text, message] : refused) CHECK_THROWS_WITH(parse_sql(text, given), Contains(message));
}

TEST_CASE("collect_expr_columns appends in the order of the walk, with repetitions") {
  std::vector<std::string> columns{"z"};
  collect_expr_columns(*parse_condition("t.b BETWEEN a AND b OR MATCH('x')"), columns);
  CHECK(join(columns, " ") == "z b a b _id");
}

TEST_CASE("expressions that look alike are told apart") {
  const auto alike = [](const char* a, const char* b) { return equivalent(*parse_condition(a), *parse_condition(b)); };
  CHECK(alike("upper((a)) + 1", "(UPPER(a) + 1)"));
  CHECK_FALSE((*parse_condition("upper(a)") == *parse_condition("UPPER(a)")));
  CHECK_FALSE(alike("f(a < 1)", "f(a > 1)"));
  CHECK_FALSE(alike("f(a)", "f(A)"));
  CHECK_FALSE(alike("f(a)", "f(a, a)"));
  CHECK_FALSE(alike("t.a", "\"t.a\""));
  CHECK_FALSE(alike("CASE WHEN a THEN 1 END", "CASE WHEN a THEN 1 ELSE 1 END"));
}

TEST_CASE("sources are replaced at any depth, and the first tree stays as it is") {
  const std::string_view text = "SELECT (SELECT 1 FROM v) FROM (SELECT 1 UNION SELECT 2 FROM v) s JOIN t ON a";
  const SelectStatement query = select(text);
  const SelectStatement replaced = replace_from_items(query, [](const FromItem& item) -> std::optional<FromItem> {
    if (!item.is<NamedTable>() || item.as<NamedTable>()->table != "v") return std::nullopt;
    return select("SELECT 1 FROM (SELECT 3 FROM v) w").from;
  });
  CHECK((replaced == select("SELECT (SELECT 1 FROM (SELECT 3 FROM v) w) "
                            "FROM (SELECT 1 UNION SELECT 2 FROM (SELECT 3 FROM v) w) s JOIN t ON a")));
  CHECK((query == select(text)));
}

TEST_CASE("the later of two views with one name is kept") {
  const std::string first = serialize_select_statement_json(select("SELECT 1"));
  const std::string second = serialize_select_statement_json(select("SELECT 2"));
  const ViewCatalog catalog =
      view_catalog_from_json(concat(R"({"x":0,"views":{"v":)", first, R"(,"v":)", second, "}}"));
  CHECK(serialize_view_catalog_json(catalog) == concat(R"({"views":{"v":)", second, "}}"));
}

}  // namespace
}  // namespace quorvane::sql
