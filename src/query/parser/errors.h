// What a user is told about a text that does not parse: where it went wrong, and which word was probably meant.
#pragma once

#include <optional>
#include <string_view>

#include "base/error.h"

namespace quorvane::sql {

inline constexpr std::string_view kStackRowCountMessage = "STACK row count must be positive";

Error parse_error(std::string_view message);

/// Adds line, column, byte position and the text around it to the message.
Error syntax_error(std::string_view text, size_t position, std::string_view message);

/// Returns the keyword that the word is at most two edits away from.
std::optional<std::string_view> suggest_keyword(std::string_view word);

/// Tells whether the word is at most one edit away from a keyword that begins a clause.
bool is_clause_keyword(std::string_view word);

}  // namespace quorvane::sql
