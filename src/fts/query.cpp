#include "fts/query.h"

#include <algorithm>

#include "fts/analyzer.h"
#include "fts/errors.h"

namespace quorvane::fts {
namespace {

std::vector<std::string_view> split_at_white_space(std::string_view text) {
  std::vector<std::string_view> words;
  while (!(text = trim_start(text)).empty()) {
    size_t end = 0;
    while (end < text.size() && trim_start(text.substr(end)).size() == text.size() - end)
      end = next_character(text, end);
    words.push_back(text.substr(0, end));
    text.remove_prefix(end);
  }
  return words;
}

bool is_operator(std::string_view word) {
  return word.starts_with('-') || equals_ignoring_case(word, "or") || equals_ignoring_case(word, "and") ||
         equals_ignoring_case(word, "not");
}

FtsClause parse_clause(std::string_view word, bool follows_not) {
  if (word.find_first_of("*?:") != word.npos) throw index_error("Unsupported FTS query operator in '", word, "'");
  const bool has_minus = word.starts_with('-');
  if (has_minus || word.starts_with('+')) word.remove_prefix(1);
  if (word.empty()) throw index_error("Empty FTS query term");
  return {.text = analyze_query_text(word), .is_negated = has_minus || follows_not};
}

}  // namespace

FtsClause parse_plain_query(std::string_view text) {
  text = trim(text);
  const bool is_phrase = text.size() >= 2 && text.starts_with('"') && text.ends_with('"');
  return {.text = analyze_query_text(is_phrase ? text.substr(1, text.size() - 2) : text), .is_phrase = is_phrase};
}

FtsQuery parse_fts_query(std::string_view text) {
  const std::vector<std::string_view> words = split_at_white_space(text);
  FtsQuery query{.groups = std::vector<FtsQuery::Group>(1), .has_operators = std::ranges::any_of(words, is_operator)};
  if (!query.has_operators) {
    query.groups.back().push_back(parse_plain_query(text));
    return query;
  }
  bool follows_not = false;
  for (std::string_view word : words) {
    if (equals_ignoring_case(word, "or")) {
      if (query.groups.back().empty()) throw index_error("FTS query has OR without a left operand");
      query.groups.emplace_back();
      follows_not = false;
    } else if (equals_ignoring_case(word, "not")) {
      follows_not = true;
    } else if (!equals_ignoring_case(word, "and")) {
      query.groups.back().push_back(parse_clause(word, std::exchange(follows_not, false)));
    }
  }
  if (follows_not || query.groups.back().empty()) throw index_error("FTS query ends with an operator");
  return query;
}

}  // namespace quorvane::fts
