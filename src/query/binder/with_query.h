// The names that WITH gives to queries. They hide tables and views, and a query that nobody names is never bound.
#pragma once

#include <memory>
#include <string_view>

#include "query/ast/statement.h"
#include "query/binder/bound_select.h"
#include "query/session/executor_context.h"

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
WithPtr enter_with(const sql::Cte&, WithPtr earlier, ExecutorContext&);

/// Finds the innermost of that name, whatever its ASCII case.
const WithQuery* find_with_query(const WithPtr&, std::string_view name);

}  // namespace quorvane
