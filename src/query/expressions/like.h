// LIKE: `%` stands for any characters, `_` for one, and all else for itself, letter case included.
//
// A backslash makes the `%`, `_` or backslash behind it ordinary, with two exceptions. In a pattern whose
// only wildcards are a `%` at its start or end, it is an ordinary character itself. And a last `%` stays a
// wildcard if it is the only one. So 'C:\%' finds what lies on that drive.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "query/expressions/bound_expr.h"

namespace quorvane {

/// A compiled LIKE pattern. Matching takes at worst O(text length × pattern length). Threads may share a matcher.
class LikeMatcher {
 public:
  explicit LikeMatcher(std::string_view pattern);

  bool matches(std::string_view text) const;

  /// These return the text that the pattern asks for if it has the form 'text', 'text%' or '%text%'.
  const std::string* whole() const { return sole_literal(false, false); }
  const std::string* prefix() const { return sole_literal(false, true); }
  const std::string* infix() const { return sole_literal(true, true); }

  /// Returns a text that every match contains. It is empty if the pattern has only wildcards.
  std::string_view longest_literal() const;

 private:
  struct Token {
    enum { literal, any_character, any_run } kind;
    std::string text = {};
  };

  void add_tokens(std::string_view);
  void add_literal(std::string_view);
  void add_any_run();
  const std::string* sole_literal(bool run_before, bool run_after) const;

  std::vector<Token> tokens_;
};

/// Makes `operand [NOT] LIKE pattern`. A NULL matches no pattern, so it passes NOT LIKE.
BoundPtr make_like(BoundPtr operand, std::string_view pattern, bool negated);

}  // namespace quorvane
