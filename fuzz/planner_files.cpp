// The planner's side files, statistics and feedback, and the plans that are made from whatever they say.
#include "fuzz.h"
#include "query/parser/parse.h"
#include "query/planner/access_plan.h"

namespace quorvane::fuzz {

std::vector<std::string> seeds() {
  const ColumnStats column{.ndv = 3,
                           .min_value = "1",
                           .max_value = "9",
                           .min_numeric = 1,
                           .max_numeric = 9,
                           .histogram = {{1, 5, 6}, {5, 9, 4}},
                           .most_common = {{"1", 6}}};
  const PlanFeedback lookup{{QueryRoute::Kind::index_lookup, "a"}, {100, 1, 2}, {}, {316, 20, 2}};
  const PlanFeedback by_id{{.kind = QueryRoute::Kind::primary_key, .id_value = 7}};
  return {serialize_table_stats({10, {{"a", column}}}),
          serialize_plan_feedback({"linux/x86_64/8", {{1, lookup}, {2, by_id}}})};
}

void run(std::string_view input) {
  static const auto statements = sql::parse_sql_statements(
      "SELECT * FROM t WHERE a = 1 AND a < 7 AND a BETWEEN 2 AND 3 AND a IS NULL AND a IN (4) ORDER BY a LIMIT 5");
  const sql::SelectStatement& select = *statements.front().as<sql::SelectStatement>();
  PlanInputs inputs{.indexes = {{.name = "by_a", .columns = {"a"}, .kind = IndexKind::btree}}};
  if (const auto stats = parse_table_stats(input)) inputs.stats = std::make_shared<const TableStats>(*stats);
  if (const auto file = parse_plan_feedback(input); file && !file->entries.empty())
    inputs.feedback = file->entries.begin()->second;
  plan_table_access(select, inputs);
}

}  // namespace quorvane::fuzz
