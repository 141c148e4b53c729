// The SQL parser: turns text into syntax trees by recursive descent.
//
// Every failure is an Error of kind invalid_input whose text begins with "Query parse error: ". Any
// text is safe to parse, and what is accepted nests at most kMaxNesting levels, so code may recurse
// over a tree. With parameters, $1 is a literal that has the value of the first.
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "query/ast/statement.h"
#include "query/parser/tokens.h"

namespace quorvane::sql {

inline constexpr int kMaxNesting = 500;

/// Reads any number of statements; semicolons between them are optional.
std::vector<SqlStatement> parse_sql_statements(std::string_view, std::span<const Parameter> parameters = {});

/// Does the same for a text that is tokenised already.
std::vector<SqlStatement> parse_tokens(std::string_view, std::span<const Token>,
                                       std::span<const Parameter> parameters = {});

/// Reads exactly one statement.
SqlStatement parse_sql(std::string_view, std::span<const Parameter> parameters = {});

/// Reads what may follow SELECT * FROM t WHERE, up to OFFSET: no UNION, no second statement. The
/// result selects * and has no `from`; the caller fills that in.
SelectStatement parse_filter(std::string_view);

/// Reads one whole expression: a CHECK, the filter of a DELETE.
ExprPtr parse_condition(std::string_view);

/// Returns the FORMAT that COPY assumes for a path: "CSV" or "JSON" by its extension, else "PARQUET".
std::string copy_format_of(std::string_view path);

}  // namespace quorvane::sql
