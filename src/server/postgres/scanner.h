// Finds the statements, words and placeholders in the text that a PostgreSQL client sends.
//
// The server must look at texts that our SQL doesn't accept, such as the catalog queries of psql with their `!~` and
// `::`. So this scanner never fails. It knows strings, quoted names and comments exactly as the SQL tokenizer does, and
// any other character is a symbol. What is unterminated runs to the end of the text.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace quorvane::postgres {

enum class LexemeKind : uint8_t { word, quoted_name, string, placeholder, symbol, end };

struct Lexeme {
  LexemeKind kind = LexemeKind::end;
  std::string_view text = {};  // As written, with its quotes.

  /// Tells whether this is the word, in any letter case, or the symbol.
  bool is(std::string_view word_or_symbol) const;
  bool is_name() const { return kind == LexemeKind::word || kind == LexemeKind::quoted_name; }

  /// Returns a word in lower case, or what stands between the quotes of a name or a string.
  std::string value() const;

  /// Returns the n of the placeholder $n, if a Bind message can have so many parameters.
  std::optional<uint16_t> parameter_number() const;
};

/// One statement, without its semicolon and the comments around it. It borrows the scanned text.
struct ScannedStatement {
  std::string_view text;
  std::vector<Lexeme> lexemes;  // Never empty.

  /// Returns a lexeme of the kind `end` for a position outside the statement, also for 0 - 1.
  const Lexeme& operator[](size_t position) const;
  size_t size() const { return lexemes.size(); }
};

/// Splits the text at its semicolons, and drops the empty statements.
std::vector<ScannedStatement> scan_statements(std::string_view text);

}  // namespace quorvane::postgres
