// The SQL tokenizer. A token is only a kind and a range of the text; its value is read from the text on demand.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "query/parser/parameter.h"

namespace quorvane::sql {

// The keywords. Each is written as its name, in any letter case, but for ColumnsKw, which is
// COLUMNS; Regexp is also written RLIKE. Every other word is an Identifier.
// clang-format off
#define SQL_KEYWORDS(X)                                                                                             \
  X(Select) X(From) X(Where) X(And) X(Or) X(Not) X(As) X(Distinct) X(Order) X(By) X(Asc) X(Desc) X(Limit) X(Offset) \
  X(Nulls) X(First) X(Last) X(Like) X(In) X(Between) X(Is) X(Null) X(Group) X(Having) X(Count) X(Sum) X(Avg) X(Min) \
  X(Max) X(True) X(False) X(Regexp) X(Over) X(Partition) X(Join) X(Left) X(Right) X(Full) X(Inner) X(Outer)         \
  X(Cross) X(On) X(Union) X(Intersect) X(Except) X(All) X(Exists) X(Cast) X(Case) X(When) X(Then) X(Else) X(End)    \
  X(Create) X(Drop) X(View) X(Table) X(Alter) X(Add) X(Column) X(Rename) X(To) X(If) X(Truncate) X(Index)           \
  X(Unique) X(Using) X(Insert) X(Into) X(Values) X(Delete) X(Update) X(Set) X(Begin) X(Commit) X(Rollback)          \
  X(Transaction) X(Read) X(Exclude) X(Replace) X(ColumnsKw) X(With) X(Explain) X(Recursive)

// The other tokens. A parameter has the kind of the literal that would spell its value; only
// where there is none, as for bytes and dates, is it a Parameter.
#define SQL_OTHER_TOKENS(X)                                                                                  \
  X(Star) X(Comma) X(Dot) X(LParen) X(RParen) X(Semicolon) X(Eq) X(NotEq) X(Lt) X(Le) X(Gt) X(Ge) X(Plus)    \
  X(Minus) X(Slash) X(Percent) X(LBracket) X(RBracket) X(Variable) X(Identifier) X(StringLit) X(IntLit)      \
  X(FloatLit) X(Parameter) X(Eof)
// clang-format on

enum class TokenKind : uint8_t {
#define SQL_ENUMERATOR(name) name,
  SQL_KEYWORDS(SQL_ENUMERATOR) SQL_OTHER_TOKENS(SQL_ENUMERATOR)
#undef SQL_ENUMERATOR
};

struct Token {
  TokenKind kind;
  uint32_t start, end;  // Bytes of the text, quotes included.

  std::string_view spelling(std::string_view text) const { return text.substr(start, end - start); }
};

/// Returns the tokens without comments and blanks; the last is Eof. Throws as the parser does, also
/// for a text that isn't UTF-8.
std::vector<Token> tokenize_sql(std::string_view text, std::span<const Parameter> parameters = {});

/// Returns an Identifier without its quotes, or a Variable without its dollar sign.
std::string_view token_name(std::string_view text, Token);

/// Returns the value of a literal or a parameter.
Value token_value(std::string_view text, Token, std::span<const Parameter> parameters = {});

/// Returns null unless the token is a parameter.
const Parameter* token_parameter(std::string_view text, Token, std::span<const Parameter> parameters);

/// Returns the token as messages show it: Comma, Identifier("price"), IntLit(42).
std::string token_debug_text(std::string_view text, Token, std::span<const Parameter> parameters = {});

std::string_view token_kind_name(TokenKind);

}  // namespace quorvane::sql
