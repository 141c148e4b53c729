#include "query/parser/parser.h"

#include "base/stack.h"
#include "query/parser/errors.h"
#include "query/parser/parse.h"

namespace quorvane::sql {
namespace {

// The budget for repeated subtrees: this many bytes of source text, plus a multiple of the text's length.
constexpr uint64_t kRepeatedBytes = 4 << 20;
constexpr uint64_t kRepeatsOfText = 16;

}  // namespace

Parser::Parser(std::string_view text, std::span<const Parameter> parameters)
    : text_(text), parameters_(parameters), own_tokens_(tokenize_sql(text, parameters)), tokens_(own_tokens_) {}

bool Parser::at_literal() const {
  using enum TokenKind;
  return (peek() >= StringLit && peek() <= Parameter) || at(Null) || at(True) || at(False);
}

std::optional<size_t> Parser::distance_to_closing_parenthesis() const {
  for (size_t ahead = 0, open = 1; !at(TokenKind::Eof, ahead); ++ahead) {
    if (at(TokenKind::LParen, ahead)) ++open;
    if (at(TokenKind::RParen, ahead) && --open == 0) return ahead;
  }
  return std::nullopt;
}

std::string_view Parser::text_since(size_t cursor) const {
  return text_.substr(tokens_[cursor].start, token().start - tokens_[cursor].start);
}

std::string Parser::take_name() { return std::string(token_name(text_, tokens_[cursor_++])); }

Value Parser::take_value() { return token_value(text_, tokens_[cursor_++], parameters_); }

std::optional<std::string> Parser::accept_string() {
  if (at(TokenKind::StringLit)) return take_value().as_bytes();
  std::optional<std::string> text = parameter_text();
  if (text) advance();
  return text;
}

std::optional<uint64_t> Parser::accept_count() {
  if (!at(TokenKind::IntLit) || token_value(text_, token(), parameters_).as_int64() < 0) return std::nullopt;
  return take_value().as_uint64();
}

std::string Parser::expect_identifier() {
  if (!at(TokenKind::Identifier)) fail_at("Expected identifier");
  return take_name();
}

void Parser::expect_word(std::string_view word, std::string_view message) {
  if (!equals_ignoring_case(expect_identifier(), word)) fail_at(message);
}

void Parser::fail(std::string_view message) const { throw parse_error(message); }

void Parser::fail_got(std::string_view message) const { fail(concat(message, ", got ", token_text())); }

void Parser::fail_at(std::string_view message) const { throw syntax_error(text_, token().start, message); }

void Parser::fail_suggesting(std::string_view message) const {
  const auto keyword = at(TokenKind::Identifier) ? suggest_keyword(name()) : std::nullopt;
  if (keyword) fail_at(concat(message, " (did you mean ", *keyword, "?)"));
  fail_at(message);
}

void Parser::fail_expecting(TokenKind kind) const {
  fail_suggesting(concat("Expected ", token_kind_name(kind), ", got ", token_text()));
}

void Parser::Level::add_above() {
  if (++parser_.deepest_ > kMaxNesting || !has_stack_room()) parser_.fail_at("Statement is nested too deeply");
}

void Parser::repeat(uint64_t weight, uint64_t times) {
  const uint64_t left = kRepeatedBytes + kRepeatsOfText * text_.size() - repeated_;
  if (times > 0 && weight > left / times) fail_at("Statement is too complex; split it into simpler ones");
  repeated_ += weight * times;
}

}  // namespace quorvane::sql
