// Common table expressions. Their names hide tables and views, and one that is never referenced is never bound.
#pragma once

#include <memory>
#include <string_view>

#include "query/ast/statement.h"
#include "query/binder/bound_select.h"
#include "query/session/executor_context.h"

namespace quorvane {

struct WithQuery;
using WithPtr = std::shared_ptr<const WithQuery>;

/// One common table expression, linked to the earlier ones that it may use.
struct WithQuery {
  const sql::Cte& cte;
  WithPtr earlier;
  /// Its rows, once a source shares them. Inside a recursion, the rows of the previous round.
  mutable std::shared_ptr<SharedRows> shared = nullptr;
  mutable ArrowSchemaPtr schema = nullptr;
  mutable bool is_inlined = false;  // It only projects and filters a table, so every reader gets a copy.

  /// Counts how often the main statement references it.
  size_t references() const;
};

/// Counts the sources of that name, in subqueries too.
size_t count_references(const sql::SelectStatement&, std::string_view name);
size_t count_references(const sql::SqlStatement&, std::string_view name);

/// Brings a common table expression into scope, and records its execution stage.
WithPtr enter_with(const sql::Cte&, WithPtr earlier, ExecutorContext&);

/// Finds the innermost of that name, whatever its ASCII case.
const WithQuery* find_with_query(const WithPtr&, std::string_view name);

}  // namespace quorvane
