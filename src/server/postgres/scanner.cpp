#include "server/postgres/scanner.h"

#include <algorithm>

#include "base/numbers.h"
#include "base/strings.h"

namespace quorvane::postgres {
namespace {

bool is_word_byte(char byte) { return is_ascii_letter(byte) || is_ascii_digit(byte) || byte == '_' || byte & 0x80; }

size_t word_end(std::string_view text, size_t from) {
  return std::find_if_not(text.begin() + from, text.end(), is_word_byte) - text.begin();
}

/// Returns the position behind the closing quote. In a string, a doubled quote stands for one.
size_t quoted_end(std::string_view text) {
  const char quote = text[0];
  size_t close = text.find(quote, 1);
  while (quote == '\'' && close != text.npos && text.substr(close + 1).starts_with(quote))
    close = text.find(quote, close + 2);
  return close == text.npos ? text.size() : close + 1;
}

/// An unterminated block comment is not skipped, so that the parser gets to report it.
std::string_view without_leading_comments(std::string_view text) {
  for (;;) {
    text = trim_start(text);
    if (text.starts_with("--")) {
      text.remove_prefix(std::min(text.find('\n'), text.size()));
    } else if (size_t close = text.starts_with("/*") ? text.find("*/", 2) : text.npos; close != text.npos) {
      text.remove_prefix(close + 2);
    } else {
      return text;
    }
  }
}

Lexeme first_lexeme(std::string_view text) {
  using enum LexemeKind;
  const char first = text[0];
  if (is_word_byte(first)) return {word, text.substr(0, word_end(text, 1))};
  if (first == '\'') return {string, text.substr(0, quoted_end(text))};
  if (first == '"' || first == '`') return {quoted_name, text.substr(0, quoted_end(text))};
  if (first == '$') {
    const std::string_view name = text.substr(0, word_end(text, 1));
    return {name.size() > 1 && is_ascii_digit(name[1]) ? placeholder : symbol, name};
  }
  return {symbol, text.starts_with("/*") ? text : text.substr(0, 1)};
}

}  // namespace

bool Lexeme::is(std::string_view word_or_symbol) const {
  return text.size() == word_or_symbol.size() && equals_ignoring_case(text, word_or_symbol);
}

std::string Lexeme::value() const {
  if (kind != LexemeKind::quoted_name && kind != LexemeKind::string) return ascii_lower(text);
  std::string inside;
  for (size_t at = 1; at + 1 < text.size(); at += text[at] == text[0] ? 2 : 1) inside += text[at];
  return inside;
}

std::optional<uint16_t> Lexeme::parameter_number() const {
  if (kind != LexemeKind::placeholder) return std::nullopt;
  const uint32_t number = parse_number<uint32_t>(text.substr(1)).value_or(0);
  return number >= 1 && number <= UINT16_MAX ? std::optional<uint16_t>(number) : std::nullopt;
}

const Lexeme& ScannedStatement::operator[](size_t position) const {
  static constexpr Lexeme kEnd;
  return position < lexemes.size() ? lexemes[position] : kEnd;
}

std::vector<ScannedStatement> scan_statements(std::string_view text) {
  std::vector<ScannedStatement> statements;
  bool starts_statement = true;
  while (!(text = without_leading_comments(text)).empty()) {
    const Lexeme lexeme = first_lexeme(text);
    text.remove_prefix(lexeme.text.size());
    if (lexeme.is(";")) {
      starts_statement = true;
      continue;
    }
    if (std::exchange(starts_statement, false)) statements.push_back({lexeme.text, {}});
    ScannedStatement& statement = statements.back();
    statement.text = {statement.text.data(), text.data()};
    statement.lexemes.push_back(lexeme);
  }
  return statements;
}

}  // namespace quorvane::postgres
