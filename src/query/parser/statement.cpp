// Which statement a first word begins, and the statements that are too short for a file of their own.
#include "query/parser/grammar.h"

namespace quorvane::sql {
namespace {

SqlStatement parse_begin(Parser& parser) {
  parser.accept(TokenKind::Transaction);
  const bool read_only = parser.accept(TokenKind::Read);
  if (read_only) parser.expect_word("ONLY", "Expected ONLY after READ");
  return BeginTransaction{read_only};
}

bool at_statement(const Parser&);

/// Reads any text up to the end of the statement: first, 1, sp-1. A lone identifier loses its quotes.
std::string parse_savepoint_name(Parser& parser) {
  auto at_end = [&] { return parser.at(TokenKind::Semicolon) || parser.at(TokenKind::Eof); };
  if (at_end()) parser.fail_got("Expected savepoint name");
  std::string name(parser.at(TokenKind::Identifier) ? parser.name() : parser.spelling());
  const char* const first = parser.spelling().data();
  for (parser.advance(); !at_end() && !at_statement(parser); parser.advance())
    name.assign(first, parser.spelling().end());
  return name;
}

std::string parse_savepoint_reference(Parser& parser) {
  parser.accept_word("SAVEPOINT");
  return parse_savepoint_name(parser);
}

SqlStatement parse_rollback(Parser& parser) {
  if (!parser.accept(TokenKind::To) && !parser.accept_word("TO")) return Rollback{};
  return RollbackToSavepoint{parse_savepoint_reference(parser)};
}

SqlStatement parse_set(Parser& parser) {
  parser.expect_word("VARIABLE", "Expected VARIABLE after SET");
  std::string name = parser.expect_identifier();
  parser.expect(TokenKind::Eq);
  return SetVariable{std::move(name), parse_literal_value(parser)};
}

SqlStatement parse_reset(Parser& parser) {
  parser.expect_word("VARIABLE", "Expected VARIABLE after RESET");
  return ResetVariable{parser.expect_identifier()};
}

SqlStatement parse_show(Parser& parser) {
  if (parser.accept_word("TABLES")) return ShowTables{};
  if (parser.accept_word("DATABASES")) return ShowDatabases{};
  if (parser.accept(TokenKind::ColumnsKw) || parser.accept_word("COLUMNS")) {
    parser.accept(TokenKind::From);
    return ShowColumns{parser.expect_identifier()};
  }
  if (!parser.accept_word("FTS")) parser.fail_got("Expected TABLES, DATABASES, COLUMNS, or FTS after SHOW");
  if (parser.at(TokenKind::Index) || parser.at_word("INDEX") || parser.at_word("INDEXES")) parser.advance();
  return ShowFtsIndexes{};
}

/// Reads [TABLE] name.
template <class Statement>
SqlStatement parse_about_table(Parser& parser) {
  parser.accept(TokenKind::Table);
  return Statement{parser.expect_identifier()};
}

SqlStatement parse_pragma(Parser& parser) {
  Pragma pragma{parser.expect_identifier(), {}};
  if (parser.accept(TokenKind::Eq)) {
    pragma.arg = accept_setting(parser, {TokenKind::StringLit, TokenKind::IntLit, TokenKind::FloatLit});
  } else if (parser.at(TokenKind::LParen)) {
    pragma.arg = parser.in_parentheses(&Parser::expect_identifier);
  }
  return pragma;
}

SqlStatement parse_explain(Parser& parser) {
  const bool analyze = parser.accept_word("ANALYZE");
  return Explain{parse_inner_statement(parser), analyze};
}

/// Reads one name of a WITH list, and all that follows as its `main`.
Cte parse_named_query(Parser& parser, bool recursive) {
  Cte query{parser.expect_identifier(),
            accept_identifier_list(parser).value_or(std::vector<std::string>{}),
            {},
            {},
            recursive};
  parser.expect(TokenKind::As);
  query.body = parser.in_parentheses(parse_inner_statement);
  if (parser.accept(TokenKind::Comma)) {
    const Parser::Level level(parser);
    query.main = make_statement(parse_named_query(parser, recursive));
  } else {
    query.main = parse_inner_statement(parser);
  }
  return query;
}

SqlStatement parse_with(Parser& parser) { return parse_named_query(parser, parser.accept(TokenKind::Recursive)); }

using StatementRule = SqlStatement (*)(Parser&);

constexpr std::pair<TokenKind, StatementRule> kFirstKeywords[] = {
    {TokenKind::Insert, parse_insert},
    {TokenKind::Update, parse_update},
    {TokenKind::Delete, parse_delete},
    {TokenKind::From, parse_multi_insert},
    {TokenKind::With, parse_with},
    {TokenKind::Create, parse_create},
    {TokenKind::Drop, parse_drop},
    {TokenKind::Alter, parse_alter},
    {TokenKind::Truncate, parse_truncate},
    {TokenKind::Set, parse_set},
    {TokenKind::Begin, parse_begin},
    {TokenKind::Commit, [](Parser&) -> SqlStatement { return Commit{}; }},
    {TokenKind::Rollback, parse_rollback},
    {TokenKind::Explain, parse_explain},
    {TokenKind::Desc, parse_about_table<Describe>},
};

constexpr std::pair<std::string_view, StatementRule> kFirstWords[] = {
    {"PRAGMA", parse_pragma},
    {"COPY", parse_copy},
    {"SHOW", parse_show},
    {"DESC", parse_about_table<Describe>},
    {"DESCRIBE", parse_about_table<Describe>},
    {"RESET", parse_reset},
    {"ANALYZE", parse_about_table<AnalyzeTable>},
    {"REINDEX", parse_about_table<Reindex>},
    {"SAVEPOINT", [](Parser& parser) -> SqlStatement { return Savepoint{parse_savepoint_name(parser)}; }},
    {"RELEASE", [](Parser& parser) -> SqlStatement { return ReleaseSavepoint{parse_savepoint_reference(parser)}; }},
};

bool at_statement(const Parser& parser) {
  return parser.at(TokenKind::Select) ||
         std::ranges::any_of(kFirstKeywords, [&](const auto& entry) { return parser.at(entry.first); }) ||
         std::ranges::any_of(kFirstWords, [&](const auto& entry) { return parser.at_word(entry.first); });
}

}  // namespace

SqlStatement parse_statement(Parser& parser) {
  if (parser.at(TokenKind::Select)) return parse_query(parser);
  for (const auto& [keyword, parse_rest] : kFirstKeywords) {
    if (parser.accept(keyword)) return parse_rest(parser);
  }
  for (const auto& [word, parse_rest] : kFirstWords) {
    if (parser.accept_word(word)) return parse_rest(parser);
  }
  parser.fail_suggesting("Expected SQL statement");
}

Node<SqlStatement> parse_inner_statement(Parser& parser) {
  const Parser::Level level(parser);
  return make_statement(parse_statement(parser));
}

}  // namespace quorvane::sql
