// A regular expression on ICU's backtracking engine. It serves only where RE2 is wrong: for word boundaries in text
// that isn't ASCII. Backtracking can take exponential time, so a search has a limit of steps.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>

namespace quorvane {

/// One thread uses it at a time.
class BacktrackingPattern {
 public:
  /// Takes a pattern that compiles as a `Pattern`.
  explicit BacktrackingPattern(std::string_view source);
  ~BacktrackingPattern();

  /// Searches from a byte offset on, and fills in the groups of the match. A group that took no part has no data.
  /// Throws if the search takes too many steps.
  bool find(std::string_view text, size_t from, std::span<std::string_view> groups);

 private:
  struct Matcher;

  std::string source_;
  std::unique_ptr<Matcher> matcher_;
};

}  // namespace quorvane
