// Recognises the shapes of statement for which some methods have a fast path.
// Nothing here needs the interpreter lock.
#pragma once

#include <span>

#include "data/row_id.h"
#include "query/ast/statement.h"

namespace quorvane::python {

/// Returns "read", "write", "transaction", "multi" or "session", by the first word and the semicolons of a text.
std::string_view route_family(std::string_view text);

/// Returns the name in a lone CREATE TABLE, or null.
const std::string* created_table(std::span<const sql::SqlStatement>);

// A plain SELECT stands alone in its text and has nothing but its list, one named table and a WHERE.

/// Tells whether the text is a plain SELECT * with one LIKE.
bool is_like_scan(std::span<const sql::SqlStatement>);

/// A plain SELECT of * or of columns, WHERE `_id` = a number or `_id` IN a list of numbers.
struct IdLookup {
  std::string table;
  std::vector<std::string> columns;  // Empty for *.
  RowIds ids;
  bool is_list = false;

  const std::vector<std::string>* names() const { return columns.empty() ? nullptr : &columns; }
};

std::optional<IdLookup> as_id_lookup(std::span<const sql::SqlStatement>);

/// Returns a SELECT of the list alone, if the text is a plain SELECT of plain aggregates.
std::optional<sql::SelectStatement> plain_aggregates(std::span<const sql::SqlStatement>);

}  // namespace quorvane::python
