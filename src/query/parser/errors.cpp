#include "query/parser/errors.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <string>

#include "base/strings.h"

namespace quorvane::sql {
namespace {

// The earlier keyword wins a tie.
constexpr std::string_view kSuggestions[] = {
    "SELECT",   "FROM",    "WHERE",  "AND",      "OR",          "NOT",    "AS",        "DISTINCT", "ORDER",
    "BY",       "ASC",     "DESC",   "LIMIT",    "OFFSET",      "NULLS",  "FIRST",     "LAST",     "LIKE",
    "IN",       "BETWEEN", "IS",     "NULL",     "GROUP",       "HAVING", "COUNT",     "SUM",      "AVG",
    "MIN",      "MAX",     "TRUE",   "FALSE",    "REGEXP",      "OVER",   "PARTITION", "JOIN",     "LEFT",
    "RIGHT",    "FULL",    "INNER",  "OUTER",    "ON",          "UNION",  "ALL",       "EXISTS",   "CASE",
    "WHEN",     "THEN",    "ELSE",   "END",      "TABLE",       "ALTER",  "ADD",       "COLUMN",   "RENAME",
    "TRUNCATE", "INDEX",   "UNIQUE", "USING",    "INSERT",      "INTO",   "VALUES",    "DELETE",   "UPDATE",
    "SET",      "BEGIN",   "COMMIT", "ROLLBACK", "TRANSACTION", "READ",   "WITH",      "EXPLAIN",  "RECURSIVE",
    "EXCLUDE",  "REPLACE"};

constexpr std::string_view kClauseKeywords[] = {"SELECT", "FROM",   "WHERE", "JOIN",   "LEFT",
                                                "RIGHT",  "INNER",  "ORDER", "GROUP",  "HAVING",
                                                "LIMIT",  "OFFSET", "UNION", "INSERT", "DELETE"};

constexpr size_t kLongestKeyword = std::ranges::max(kSuggestions, {}, &std::string_view::size).size();
constexpr int kCharactersAroundError = 16;

/// Returns the word in upper case with one byte for each character, which is enough to compare it with ASCII.
std::string comparable(std::string_view word) {
  std::string letters;
  for (const char byte : word) {
    if (starts_character(byte)) letters += ascii_upper(byte);
  }
  return letters;
}

/// Returns the Levenshtein distance, or `limit` if it is not less.
size_t edit_distance(std::string_view word, std::string_view keyword, size_t limit) {
  if (word.size() >= keyword.size() + limit || keyword.size() >= word.size() + limit) return limit;
  std::array<size_t, kLongestKeyword + 1> row;
  std::iota(row.begin(), row.end(), 0);
  for (const char letter : word) {
    size_t diagonal = row[0]++;
    for (size_t at = 1; at <= keyword.size(); ++at) {
      const size_t distance = std::min({diagonal + (letter != keyword[at - 1]), row[at] + 1, row[at - 1] + 1});
      diagonal = std::exchange(row[at], distance);
    }
  }
  return std::min(row[keyword.size()], limit);
}

std::string text_around(std::string_view text, size_t position) {
  size_t from = position, to = position;
  for (int count = 0; count < kCharactersAroundError; ++count) {
    while (from > 0 && !starts_character(text[--from])) continue;
    while (to < text.size() && ++to < text.size() && !starts_character(text[to])) continue;
  }
  std::string snippet(text.substr(from, to - from));
  std::ranges::replace(snippet, '\n', ' ');
  return snippet;
}

}  // namespace

Error parse_error(std::string_view message) { return Error{ErrorKind::invalid_input, "Query parse error: ", message}; }

Error syntax_error(std::string_view text, size_t position, std::string_view message) {
  const std::string_view before = text.substr(0, position);
  const auto line = 1 + std::ranges::count(before, '\n');
  const auto column = 1 + std::ranges::count_if(before.substr(before.rfind('\n') + 1), starts_character);
  return parse_error(concat("Syntax error at ", line, ':', column, " (pos ", position, "): ", message,
                            " (near: ", text_around(text, position), ')'));
}

std::optional<std::string_view> suggest_keyword(std::string_view word) {
  const std::string letters = comparable(word);
  for (const std::string_view keyword : kSuggestions) {
    if (letters.size() == keyword.size() + 1 && letters.starts_with(keyword)) return keyword;
  }
  std::optional<std::string_view> best;
  size_t best_distance = 3;
  for (const std::string_view keyword : kSuggestions) {
    const size_t distance = edit_distance(letters, keyword, best_distance);
    if (std::exchange(best_distance, distance) > distance) best = keyword;
  }
  return best;
}

bool is_clause_keyword(std::string_view word) {
  const std::string letters = comparable(word);
  return std::ranges::any_of(kClauseKeywords, [&](auto keyword) { return edit_distance(letters, keyword, 2) < 2; });
}

}  // namespace quorvane::sql
