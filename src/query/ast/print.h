// Trees as text for people and for hashes. None of it is SQL, and none is read back.
#pragma once

#include <string>
#include <string_view>

#include "query/ast/select.h"

namespace quorvane::sql {

/// Returns all fields on one line: DropTable { table: "t", if_exists: true }. Different trees have
/// different texts. Hashes of these texts are stored.
std::string debug_text(const SqlExpr&);
std::string debug_text(const SelectStatement&);
std::string debug_text(const SqlStatement&);
std::string debug_text(const Value&);
std::string debug_text(BinaryOperator);

/// Returns the text in double quotes, with backslash escapes.
std::string debug_quote(std::string_view);

/// Returns the name of an ORDER BY or GROUP BY item: UPPER(name), (a + Int64(1)). Different
/// expressions may have the same one, so compare trees instead.
std::string expr_display_text(const SqlExpr&);

/// Returns the name of an aggregate item without its alias: COUNT(*), SUM(t.x), COUNT(DISTINCT x), COUNT(1).
std::string aggregate_display_text(const Aggregate&);

/// Returns a literal as it appears in such a name: 1, 2.5, 'text', null.
std::string aggregate_literal_text(const Value&);

}  // namespace quorvane::sql
