// The parser and the texts of its trees.

#include "probe.h"
#include "query/ast/json.h"
#include "query/ast/print.h"
#include "query/ast/walk.h"
#include "query/parser/parse.h"

namespace quorvane::python {
namespace {

std::vector<std::string> parse(std::string_view text) {
  std::vector<std::string> trees;
  for (const auto& statement : sql::parse_sql_statements(text)) trees.push_back(sql::to_json(statement));
  return trees;
}

size_t count_statements(std::string_view text) {
  return without_gil([&] { return sql::parse_sql_statements(text).size(); });
}

std::string debug_text(std::string_view text) { return sql::debug_text(sql::parse_sql(text)); }

std::string rewrite_json(std::string_view json) { return sql::to_json(sql::statement_from_json(json)); }

bool reads_back(std::string_view text) {
  const sql::SqlStatement statement = sql::parse_sql(text);
  return sql::statement_from_json(sql::to_json(statement)) == statement;
}

std::string store_view(std::string_view query) {
  const sql::SqlStatement statement = sql::parse_sql(concat("CREATE VIEW v AS ", query));
  return sql::serialize_view_catalog_json({{{"v", statement.as<sql::CreateView>()->stmt}}});
}

bool exercise_trees(std::string_view text) {
  const auto statements = sql::parse_sql_statements(text);
  for (const auto& statement : statements) {
    sql::to_json(statement);
    sql::debug_text(statement);
    sql::for_each_expr(statement, [](const sql::SqlExpr&) { return sql::Walk::inside; });
    const auto* select = statement.as<sql::SelectStatement>();
    if (select && sql::replace_from_items(*select, [](const auto&) { return std::nullopt; }) != *select) return false;
  }
  return statements == sql::parse_sql_statements(text);
}

const Functions kFunctions{
    function<parse>("parse(text)", "Returns the JSON of each statement."),
    function<count_statements>("count_statements(text)", "Parses a text and does nothing else."),
    function<debug_text>("debug_text(text)", "Returns the debug text of one statement."),
    function<rewrite_json>("rewrite_json(json)", "Reads the JSON of a statement and writes it again."),
    function<reads_back>("reads_back(text)", "Tells whether the JSON of one statement reads back as an equal tree."),
    function<store_view>("store_view(query)", "Returns a catalog of views that holds the SELECT as v."),
    function<exercise_trees>(
        "exercise_trees(text)",
        "Prints, walks, copies and frees the trees of a text, and tells whether copies are equal."),
};

}  // namespace
}  // namespace quorvane::python
