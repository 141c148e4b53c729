// Recognises the forms in which expressions and select lists are written. It knows nothing of tables.
#pragma once

#include <optional>
#include <string>

#include "query/ast/select.h"

namespace quorvane::sql {

/// Returns the query of a scalar subquery, of EXISTS or of IN (SELECT …), and null for any other expression.
const SelectStatement* subquery_of(const SqlExpr&);

/// Tells whether the select list is just * or t.*.
bool is_lone_star(const SelectStatement&);

/// A comparison of a column with a literal, seen from the column: 5 < c is c > 5.
struct LiteralComparison {
  const std::string& column;  // Without its qualifier.
  BinaryOperator op;
  const Value& literal;
  bool is_mirrored;  // The literal was written first.
};

std::optional<LiteralComparison> as_literal_comparison(const SqlExpr&);

}  // namespace quorvane::sql
