// A cursor over the tokens of one text, through which the rules of the grammar read them and report
// errors. The cursor never passes Eof. After a failure the parser is of no further use.
#pragma once

#include <algorithm>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/strings.h"
#include "query/parser/tokens.h"

namespace quorvane::sql {

class Parser {
 public:
  /// Borrows both arguments.
  Parser(std::string_view text, std::span<const Parameter> parameters);

  /// Borrows the text's tokens too.
  Parser(std::string_view text, std::span<const Parameter> parameters, std::span<const Token> tokens)
      : text_(text), parameters_(parameters), tokens_(tokens) {}

  Parser(const Parser&) = delete;

  TokenKind peek(size_t ahead = 0) const { return token(ahead).kind; }
  bool at(TokenKind kind, size_t ahead = 0) const { return peek(ahead) == kind; }
  bool at_literal() const;
  bool at_parameter() const { return at_literal() && spelling().starts_with('$'); }

  /// Tells whether the token is an identifier that spells the word, in any letter case.
  bool at_word(std::string_view word, size_t ahead = 0) const {
    return at(TokenKind::Identifier, ahead) && equals_ignoring_case(token_name(text_, token(ahead)), word);
  }

  /// Returns the current token as it is written, quotes included.
  std::string_view spelling() const { return token().spelling(text_); }
  /// Returns the text that was sent for the current token, if that is a parameter which has one.
  std::optional<std::string> parameter_text() const {
    const Parameter* parameter = parameters_.empty() ? nullptr : token_parameter(text_, token(), parameters_);
    return parameter ? parameter->text : std::nullopt;
  }
  /// Returns the name of the current token, an identifier or a variable.
  std::string_view name() const { return token_name(text_, token()); }

  /// Returns the tokens from the current one to Eof.
  std::span<const Token> remaining() const { return tokens_.subspan(cursor_); }
  /// Counts the tokens before the parenthesis that closes the one just read.
  std::optional<size_t> distance_to_closing_parenthesis() const;

  void advance(size_t count = 1) { cursor_ = std::min(cursor_ + count, tokens_.size() - 1); }
  size_t cursor() const { return cursor_; }
  void rewind(size_t cursor) { cursor_ = cursor; }

  /// Returns the text from the token at an earlier cursor up to the current one.
  std::string_view text_since(size_t cursor) const;

  // Each `take_` reads a token that the caller has checked, each `accept_` reads one if it is there,
  // and each `expect_` fails if it is not.

  std::string take_name();
  Value take_value();

  bool accept(TokenKind kind) {
    if (!at(kind)) return false;
    advance();
    return true;
  }

  bool accept_word(std::string_view word) { return at_word(word) && accept(TokenKind::Identifier); }
  std::optional<std::string> accept_string();
  /// Reads an integer that is not negative, as a parameter could be.
  std::optional<uint64_t> accept_count();

  void expect(TokenKind kind) {
    if (!accept(kind)) fail_expecting(kind);
  }

  std::string expect_identifier();
  /// Reads an identifier. If it is another word, the message points at the token after it.
  void expect_word(std::string_view word, std::string_view message);

  /// Reads one or more of what `rule(parser)` reads, with commas between them.
  template <class Rule>
  auto comma_list(Rule&& rule) {
    std::vector<std::invoke_result_t<Rule&, Parser&>> items;
    do {
      items.push_back(std::invoke(rule, *this));
    } while (accept(TokenKind::Comma));
    return items;
  }

  template <class Rule>
  auto in_parentheses(Rule&& rule) {
    expect(TokenKind::LParen);
    auto result = std::invoke(rule, *this);
    expect(TokenKind::RParen);
    return result;
  }

  /// Fails with the bare message.
  [[noreturn]] void fail(std::string_view message) const;
  /// Fails with the message and ", got " and the current token.
  [[noreturn]] void fail_got(std::string_view message) const;
  /// Fails with the position of the current token.
  [[noreturn]] void fail_at(std::string_view message) const;
  /// Fails like `fail_at`, and names the keyword that the current token may have been meant to be.
  [[noreturn]] void fail_suggesting(std::string_view message) const;
  std::string token_text() const { return token_debug_text(text_, token(), parameters_); }

  /// Counts one level of nesting while it lives. Every rule that can reach itself holds one.
  class Level {
   public:
    explicit Level(Parser& parser) : parser_(parser), deepest_before_(parser.deepest_) {
      parser.deepest_ = parser.depth_++;
      add_above();
    }
    Level(const Level&) = delete;
    ~Level() {
      --parser_.depth_;
      parser_.deepest_ = std::max(parser_.deepest_, deepest_before_);
    }

    /// Counts a node that is put on top of all that was read within this level, as a subscript is.
    void add_above();

   private:
    Parser& parser_;
    int deepest_before_;
  };

  /// Returns the bytes read so far, counting those of a repeated subtree once for each occurrence.
  uint64_t weight() const { return token().start + repeated_; }

  /// Records that a subtree of this weight occurs `times` more often, and fails if that exceeds the budget. Repeated
  /// subtrees are shared, but a traversal visits each occurrence, so nesting them would take exponential time.
  void repeat(uint64_t weight, uint64_t times = 1);

 private:
  Token token(size_t ahead = 0) const {
    return tokens_[ahead == 0 ? cursor_ : std::min(cursor_ + ahead, tokens_.size() - 1)];
  }

  [[noreturn]] void fail_expecting(TokenKind) const;

  std::string_view text_;
  std::span<const Parameter> parameters_;
  std::vector<Token> own_tokens_;
  std::span<const Token> tokens_;
  size_t cursor_ = 0;
  int depth_ = 0;
  int deepest_ = 0;  // The greatest depth within the innermost level.
  uint64_t repeated_ = 0;
};

}  // namespace quorvane::sql
