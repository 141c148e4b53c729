#include "query/parser/tokens.h"

#include <algorithm>
#include <array>
#include <limits>

#include "base/numbers.h"
#include "base/strings.h"
#include "query/ast/print.h"
#include "query/parser/errors.h"

namespace quorvane::sql {
namespace {

#define SQL_NAME(name) #name,
constexpr std::string_view kTokenNames[] = {SQL_KEYWORDS(SQL_NAME) SQL_OTHER_TOKENS(SQL_NAME)};
#undef SQL_NAME

/// Finds keywords in any letter case, by open addressing.
class KeywordTable {
 public:
  constexpr KeywordTable() {
    for (size_t index = 0; index < static_cast<size_t>(TokenKind::Star); ++index) {
      const auto kind = static_cast<TokenKind>(index);
      add(kind == TokenKind::ColumnsKw ? "Columns" : kTokenNames[index], kind);
    }
    add("Rlike", TokenKind::Regexp);
  }

  TokenKind kind_of(std::string_view word) const {
    for (size_t slot = home(word); !slots_[slot].word.empty(); slot = (slot + 1) % kSlots) {
      if (std::ranges::equal(word, slots_[slot].word, {}, lower, lower)) return slots_[slot].kind;
    }
    return TokenKind::Identifier;
  }

 private:
  static constexpr size_t kSlots = 512;

  static constexpr size_t lower(char character) { return character | 0x20; }

  static constexpr size_t home(std::string_view word) {
    return (lower(word.front()) * 61 + lower(word[word.size() / 2]) * 23 + lower(word.back()) * 7 + word.size()) %
           kSlots;
  }

  constexpr void add(std::string_view word, TokenKind kind) {
    size_t slot = home(word);
    while (!slots_[slot].word.empty()) slot = (slot + 1) % kSlots;
    slots_[slot] = {word, kind};
  }

  struct Slot {
    std::string_view word = "";
    TokenKind kind = TokenKind::Identifier;
  };
  std::array<Slot, kSlots> slots_{};
};

constexpr KeywordTable kKeywords;

constexpr bool starts_word(char character) { return is_ascii_letter(character) || character == '_'; }
constexpr bool continues_word(char character) { return starts_word(character) || is_ascii_digit(character); }

template <class Number>
std::optional<Number> read_number(std::string_view spelling) {
  if (spelling.find('_') == spelling.npos) return parse_number<Number>(spelling);
  std::string digits(spelling);
  std::erase(digits, '_');
  return parse_number<Number>(digits);
}

std::string read_string(std::string_view spelling) {
  std::string_view rest = spelling.substr(1, spelling.size() - 2);
  std::string value;
  for (size_t quote; (quote = rest.find('\'')) != rest.npos; rest.remove_prefix(quote + 2)) {
    value += rest.substr(0, quote + 1);
  }
  return value.empty() ? std::string(rest) : value.append(rest);
}

TokenKind kind_of_parameter(const Value& value) {
  if (value.is_null()) return TokenKind::Null;
  if (value.kind() == ValueKind::boolean) return value.as_bool() ? TokenKind::True : TokenKind::False;
  if (value.is_integer() && !(value.is_unsigned() && value.as_int64() < 0)) return TokenKind::IntLit;
  if (value.is_float()) return TokenKind::FloatLit;
  return value.is_string() ? TokenKind::StringLit : TokenKind::Parameter;
}

const Parameter* find_parameter(std::string_view spelling, std::span<const Parameter> parameters) {
  const auto number = parse_number<uint32_t>(spelling.substr(1));
  return number && *number >= 1 && *number <= parameters.size() ? &parameters[*number - 1] : nullptr;
}

class Lexer {
 public:
  Lexer(std::string_view text, std::span<const Parameter> parameters) : text_(text), parameters_(parameters) {}

  std::vector<Token> run() && {
    tokens_.reserve(text_.size() / 3 + 8);
    while (skip_blanks_and_comments()) {
      start_ = at_;
      const TokenKind kind = scan_token();
      tokens_.push_back({kind, static_cast<uint32_t>(start_), static_cast<uint32_t>(at_)});
    }
    tokens_.push_back({TokenKind::Eof, static_cast<uint32_t>(at_), static_cast<uint32_t>(at_)});
    return std::move(tokens_);
  }

 private:
  char peek(size_t ahead = 0) const { return at_ + ahead < text_.size() ? text_[at_ + ahead] : '\0'; }
  std::string_view scanned() const { return text_.substr(start_, at_ - start_); }

  bool accept(char character) {
    if (peek() != character) return false;
    ++at_;
    return true;
  }

  void skip_word() {
    while (continues_word(peek())) ++at_;
  }

  [[noreturn]] void fail(std::string_view message, std::string_view detail = {}) const {
    throw parse_error(concat("Syntax error at byte ", start_, ": ", message, detail));
  }

  /// Returns whether a token follows.
  bool skip_blanks_and_comments() {
    while (at_ < text_.size()) {
      const char first = text_[at_];
      if (is_ascii_space(first) && first != '\v') {
        ++at_;
      } else if (first == '-' && peek(1) == '-') {
        at_ = std::min(text_.find('\n', at_), text_.size());
      } else if (first == '/' && peek(1) == '*') {
        const size_t close = text_.find("*/", at_ + 2);
        if (close == text_.npos) throw parse_error("Unterminated block comment /* ... */");
        at_ = close + 2;
      } else {
        return true;
      }
    }
    return false;
  }

  TokenKind scan_token() {
    const char first = text_[at_++];
    if (starts_word(first)) {
      skip_word();
      return kKeywords.kind_of(scanned());
    }
    if (is_ascii_digit(first)) return scan_number();
    // clang-format off
    switch (first) {
      case '*': return TokenKind::Star;
      case ',': return TokenKind::Comma;
      case '.': return TokenKind::Dot;
      case '(': return TokenKind::LParen;
      case ')': return TokenKind::RParen;
      case ';': return TokenKind::Semicolon;
      case '=': return TokenKind::Eq;
      case '+': return TokenKind::Plus;
      case '-': return TokenKind::Minus;
      case '/': return TokenKind::Slash;
      case '%': return TokenKind::Percent;
      case '[': return TokenKind::LBracket;
      case ']': return TokenKind::RBracket;
      case '<': return accept('=') ? TokenKind::Le : accept('>') ? TokenKind::NotEq : TokenKind::Lt;
      case '>': return accept('=') ? TokenKind::Ge : TokenKind::Gt;
      case '!': return accept('=') ? TokenKind::NotEq : fail_unexpected();
      case '$': return scan_dollar();
      case '\'': return scan_string();
      case '"': return scan_quoted_name('"', "Unterminated double-quoted identifier");
      case '`': return scan_quoted_name('`', "Unterminated backtick-quoted identifier");
      default: return fail_unexpected();
    }
    // clang-format on
  }

  [[noreturn]] TokenKind fail_unexpected() {
    while (!starts_character(peek())) ++at_;
    fail("Unexpected character: ", scanned());
  }

  void skip_past(char quote, std::string_view message) {
    const size_t close = text_.find(quote, at_);
    if (close == text_.npos) fail(message);
    at_ = close + 1;
  }

  TokenKind scan_string() {
    do {
      skip_past('\'', "Unterminated string literal");
    } while (accept('\''));
    return TokenKind::StringLit;
  }

  TokenKind scan_quoted_name(char quote, std::string_view message) {
    skip_past(quote, message);
    return TokenKind::Identifier;
  }

  TokenKind scan_dollar() {
    const bool is_variable = starts_word(peek());
    if (!is_variable && (parameters_.empty() || !is_ascii_digit(peek()))) fail_unexpected();
    skip_word();
    if (is_variable) return TokenKind::Variable;
    const Parameter* parameter = find_parameter(scanned(), parameters_);
    if (!parameter) fail("No value was given for parameter ", scanned());
    return kind_of_parameter(parameter->value);
  }

  void skip_digits() {
    while (is_ascii_digit(peek()) || (peek() == '_' && is_ascii_digit(peek(1)))) ++at_;
  }

  TokenKind scan_number() {
    skip_digits();
    const size_t end_of_integer = at_;
    if (accept('.')) skip_digits();
    if (ascii_lower(peek()) == 'e') {
      const size_t marks = peek(1) == '+' || peek(1) == '-' ? 2 : 1;
      if (is_ascii_digit(peek(marks))) {
        at_ += marks;
        skip_digits();
      }
    }
    if (starts_word(peek())) refuse_glued_name();
    if (at_ != end_of_integer) return TokenKind::FloatLit;
    if (at_ - start_ > std::numeric_limits<int64_t>::digits10 && !read_number<int64_t>(scanned())) fail_too_large();
    return TokenKind::IntLit;
  }

  /// Keeps 0x1F from being read as 0 under the alias x1F. A keyword may follow at once, as in 1AND.
  void refuse_glued_name() {
    const size_t word = at_;
    skip_word();
    if (kKeywords.kind_of(text_.substr(word, at_ - word)) == TokenKind::Identifier) fail("Invalid number: ", scanned());
    at_ = word;
  }

  [[noreturn]] void fail_too_large() const {
    const auto end = tokens_.end();
    if (tokens_.size() >= 3 && end[-3].kind == TokenKind::Select &&
        equals_ignoring_case(end[-2].spelling(text_), "stack") && end[-1].kind == TokenKind::LParen) {
      throw parse_error(kStackRowCountMessage);
    }
    fail("Invalid number: ", scanned());
  }

  std::string_view text_;
  std::span<const Parameter> parameters_;
  std::vector<Token> tokens_;
  size_t start_ = 0;  // Where the token that is being scanned begins.
  size_t at_ = 0;
};

}  // namespace

std::vector<Token> tokenize_sql(std::string_view text, std::span<const Parameter> parameters) {
  if (text.size() > std::numeric_limits<uint32_t>::max()) throw parse_error("SQL text must be shorter than 4 GiB");
  if (!is_utf8(text)) throw parse_error("SQL text must be valid UTF-8");
  return Lexer(text, parameters).run();
}

std::string_view token_name(std::string_view text, Token token) {
  const std::string_view spelling = token.spelling(text);
  if (token.kind == TokenKind::Variable) return spelling.substr(1);
  return starts_word(spelling.front()) ? spelling : spelling.substr(1, spelling.size() - 2);
}

const Parameter* token_parameter(std::string_view text, Token token, std::span<const Parameter> parameters) {
  const std::string_view spelling = token.spelling(text);
  return spelling.starts_with('$') ? find_parameter(spelling, parameters) : nullptr;
}

Value token_value(std::string_view text, Token token, std::span<const Parameter> parameters) {
  const std::string_view spelling = token.spelling(text);
  const Parameter* parameter = token_parameter(text, token, parameters);
  const Value* given = parameter ? &parameter->value : nullptr;
  switch (token.kind) {
    case TokenKind::IntLit:
      return Value::int64(given ? given->as_int64() : *read_number<int64_t>(spelling));
    case TokenKind::FloatLit:
      return Value::float64(given ? given->as_double() : *read_number<double>(spelling));
    case TokenKind::StringLit:
      return given ? *given : Value::string(read_string(spelling));
    case TokenKind::True:
    case TokenKind::False:
      return Value::boolean(token.kind == TokenKind::True);
    default:
      return given ? *given : Value();
  }
}

std::string token_debug_text(std::string_view text, Token token, std::span<const Parameter> parameters) {
  const std::string_view name = token_kind_name(token.kind);
  switch (token.kind) {
    case TokenKind::Variable:
    case TokenKind::Identifier:
      return concat(name, '(', debug_quote(token_name(text, token)), ')');
    case TokenKind::StringLit:
    case TokenKind::IntLit:
    case TokenKind::FloatLit: {
      const std::string value = debug_text(token_value(text, token, parameters));
      return concat(name, value.substr(value.find('(')));
    }
    default:
      return std::string(name);
  }
}

std::string_view token_kind_name(TokenKind kind) { return kTokenNames[static_cast<size_t>(kind)]; }

}  // namespace quorvane::sql
