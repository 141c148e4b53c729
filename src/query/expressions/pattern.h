// Regular expressions: Perl's syntax without back-references and look-around, matched in linear time.
// \w, \d, \s and \b know all of Unicode; for \b in text that isn't ASCII a BacktrackingPattern takes over.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "query/expressions/predicate.h"

namespace re2 {
class RE2;
class StringPiece;
}  // namespace re2

namespace quorvane {

class BacktrackingPattern;
class TextColumn;

/// A compiled regular expression. One thread uses it at a time, because threads that share an RE2 contend for its lock.
class Pattern {
 public:
  explicit Pattern(std::string_view source);
  ~Pattern();

  const std::string& source() const { return source_; }

  /// Returns why the pattern doesn't compile, or the empty text. The functions below require a pattern that compiles.
  const std::string& error() const { return error_; }

  bool is_found_in(std::string_view text);

  /// Sets the bits of the rows in which the pattern is found.
  void mark_rows(const TextColumn&, uint64_t* bits);

  /// Returns the text of a group in the first match, if the group took part in it. Group 0 is the whole match.
  std::optional<std::string_view> extract(std::string_view text, int64_t group);

  /// Appends the text with every match replaced. $1, ${1} and ${name} stand for groups, $$ for a dollar sign.
  void append_replaced(TextWriter&, std::string_view text, std::string_view replacement);

 private:
  bool needs_backtracking(std::string_view text) const;
  bool find(std::string_view text, size_t from, int groups, bool backtracks);
  bool mark_rows_as_lines(const TextColumn&, uint64_t* bits);
  void append_expanded(TextWriter&, std::string_view replacement) const;
  std::string_view group_named(std::string_view) const;

  std::string source_;
  std::string error_;
  std::unique_ptr<re2::RE2> compiled_;
  bool has_word_boundary_ = false;
  std::unique_ptr<BacktrackingPattern> backtracking_;
  bool works_on_lines_ = false;
  std::unique_ptr<re2::RE2> compiled_for_lines_;
  std::string lines_;
  std::vector<re2::StringPiece> groups_;
};

/// The pattern that one thread is using. Copies of a slot share a pool: a copy starts empty and takes over a pattern
/// that an earlier copy has returned, so a constant pattern is compiled once for each worker.
class PatternSlot {
 public:
  PatternSlot();
  PatternSlot(const PatternSlot& other) : spare_(other.spare_) {}
  ~PatternSlot();

  Pattern& compiled(std::string_view source);

 private:
  struct Spare;

  std::shared_ptr<Spare> spare_;
  std::unique_ptr<Pattern> held_;
};

/// Makes the condition that the pattern, which must compile, is found in a text.
BoundPtr make_pattern_test(BoundPtr text, std::string pattern, OnNull, bool negated);

/// Makes `operand [NOT] REGEXP pattern`, where `*` means `.*`. A NULL matches nothing, so it passes NOT REGEXP.
BoundPtr make_regexp(BoundPtr operand, std::string_view pattern, bool negated);

}  // namespace quorvane
