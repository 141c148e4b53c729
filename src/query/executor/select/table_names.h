// What the names in FROM mean: a WITH query, else a table, else a view. Within one statement a name keeps its meaning,
// however often a part of the statement is bound.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "query/executor/query_context.h"
#include "query/executor/select/bound_select.h"
#include "query/tree/statement.h"

namespace quorvane {

struct WithQuery;
using WithPtr = std::shared_ptr<const WithQuery>;

/// Is one name of WITH, in front of those that it may use.
struct WithQuery {
  const sql::Cte& cte;
  WithPtr earlier;
  /// Holds its rows once a source shares them; inside a recursion, those of the round before.
  mutable std::shared_ptr<SharedRows> shared = nullptr;
  mutable ArrowSchemaPtr schema = nullptr;
  mutable bool melts = false;  // It only selects from a table and filters, so every reader gets a copy.

  /// Counts how often the statement behind it names it.
  size_t references() const;
};

/// Counts the sources of that name, in subqueries too.
size_t count_references(const sql::SelectStatement&, std::string_view name);
size_t count_references(const sql::SqlStatement&, std::string_view name);

/// Puts a name in front of the others, and records its stage.
WithPtr enter_with(const sql::Cte&, WithPtr earlier, QueryContext&);

/// Finds the innermost of that name, whatever its ASCII case.
const WithQuery* find_with_query(const WithPtr&, std::string_view name);

class TableNames {
 public:
  using View = sql::Node<sql::SelectStatement>;

  explicit TableNames(QueryContext& context) : context_(context) {}

  QueryContext& context() const { return context_; }

  /// Throws "Table '{}' does not exist" if it is neither.
  std::variant<StoredTable, View> find(const std::string& name);
  StoredTable stored_table(const TableRef&) const;

  /// Returns the same answer each time for a subquery that names nothing outside, so that it runs only once even if the
  /// query around it is bound again and again.
  std::shared_ptr<Answer> answer_of(const sql::SelectStatement&, const WithPtr&);

  /// Lists the views whose bodies are being bound.
  std::vector<const sql::SelectStatement*> open_views;

 private:
  QueryContext& context_;
  std::vector<std::pair<std::string, std::variant<StoredTable, View>>> known_;
  std::map<std::pair<const sql::SelectStatement*, WithPtr>, std::shared_ptr<Answer>> answers_;
};

}  // namespace quorvane
