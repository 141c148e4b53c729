// CREATE VIEW and DROP VIEW.

#include "query/executor/statements/views.h"

#include <ranges>

#include "base/error.h"
#include "query/ast/walk.h"
#include "query/executor/statements/statements.h"
#include "query/session/views.h"

namespace quorvane {
namespace {

/// Copies the queries of a WITH in front of CREATE VIEW into the view, which outlives them. The innermost comes first,
/// since it hides the earlier ones and may read them.
sql::SelectStatement with_ctes_copied_in(sql::SelectStatement query, std::span<const sql::Cte* const> ctes) {
  for (const sql::Cte* cte : ctes | std::views::reverse) {
    query = sql::replace_from_items(query, [&](const sql::FromItem& item) -> std::optional<sql::FromItem> {
      const auto* named = item.as<sql::NamedTable>();
      if (!named || !equals_ignoring_case(named->table, cte->name)) return std::nullopt;
      const bool is_plain = cte->body->is<sql::SelectStatement>() || cte->body->is<sql::UnionStatement>();
      if (!is_plain || cte->recursive || !cte->column_aliases.empty())
        throw Error{ErrorKind::invalid_input, "A view cannot keep the WITH query '", cte->name,
                    "': write it into the view as a derived table"};
      return sql::FromItem{sql::Subquery{cte->body, named->alias.value_or(cte->name)}};
    });
  }
  return query;
}

/// Writes `t.*` as `*` where a query has only one source. That is how a view stores it.
sql::SelectStatement with_plain_stars(const sql::SelectStatement& query) {
  sql::SelectStatement plain =
      sql::replace_from_items(query, [](const sql::FromItem& item) -> std::optional<sql::FromItem> {
        const auto* derived = item.as<sql::Subquery>();
        const auto* select = derived ? derived->stmt->as<sql::SelectStatement>() : nullptr;
        if (!select) return std::nullopt;
        return sql::FromItem{sql::Subquery{sql::make_statement(with_plain_stars(*select)), derived->alias}};
      });
  for (sql::SelectColumn& item : plain.columns)
    if (item.is<sql::All>() && plain.joins.empty()) item = {sql::All{}};
  return plain;
}

}  // namespace

sql::SelectStatement with_views_copied_in(const sql::SelectStatement& query, const Session& session) {
  return sql::replace_from_items(query, [&](const sql::FromItem& item) -> std::optional<sql::FromItem> {
    const auto* named = item.as<sql::NamedTable>();
    if (!named) return std::nullopt;
    auto [database, name] = session.resolve(named->table);
    sql::Node<sql::SelectStatement> view =
        database->find_table(name) ? nullptr : find_view(*session.current_database(), named->table);
    if (!view) return std::nullopt;
    return sql::FromItem{sql::Subquery{sql::make_statement(*view), named->alias.value_or(named->table)}};
  });
}

ExecutionResult execute_create_view(const sql::CreateView& statement, ExecutorContext& context) {
  if (equals_ignoring_case(statement.name, "default"))
    throw Error{ErrorKind::invalid_input, "View name conflicts with default table"};
  auto [database, name] = context.session.resolve(statement.name);
  if (database->find_table(name)) throw view_conflicts_with_table();
  const sql::SelectStatement query = with_plain_stars(with_ctes_copied_in(*statement.stmt, context.with));
  store_view(*context.session.current_database(), statement.name, with_views_copied_in(query, context.session),
             context);
  return ExecutionResult::count(0);
}

ExecutionResult execute_drop_view(const sql::DropView& statement, ExecutorContext& context) {
  remove_view(*context.session.current_database(), statement.name, context);
  return ExecutionResult::count(0);
}

}  // namespace quorvane
