// INSERT in all its forms, UPDATE, DELETE and COPY.
#include "query/parser/grammar.h"
#include "query/parser/parse.h"

namespace quorvane::sql {
namespace {

/// Returns a bound for the cells of VALUES. Growing their vector would take three times the memory.
size_t count_cells(std::span<const Token> tokens) {
  size_t cells = 1;
  bool in_vector = false;
  for (const Token& token : tokens) {
    if (token.kind == TokenKind::Comma) cells += !in_vector;
    if (token.kind == TokenKind::LBracket || token.kind == TokenKind::RBracket) in_vector = !in_vector;
    if (token.kind == TokenKind::Semicolon || token.kind == TokenKind::Insert) break;
  }
  return cells;
}

ValueRows parse_value_rows(Parser& parser) {
  ValueRows rows;
  rows.cells.reserve(count_cells(parser.remaining()));
  do {
    parser.expect(TokenKind::LParen);
    do {
      const bool is_default = parser.accept_word("DEFAULT");
      if (is_default) rows.defaults.push_back(static_cast<uint32_t>(rows.cells.size()));
      if (auto spelling = parser.parameter_text()) rows.spellings.emplace_back(rows.cells.size(), std::move(*spelling));
      rows.cells.push_back(is_default ? Value() : parse_literal_value(parser));
    } while (parser.accept(TokenKind::Comma));
    parser.expect(TokenKind::RParen);
    rows.row_ends.push_back(static_cast<uint32_t>(rows.cells.size()));
  } while (parser.accept(TokenKind::Comma));
  return rows;
}

/// Reads column = value, ...
auto parse_assignments(Parser& parser, auto parse_value) {
  return parser.comma_list([&](Parser&) {
    std::string column = parser.expect_identifier();
    parser.expect(TokenKind::Eq);
    return std::pair{std::move(column), parse_value(parser)};
  });
}

Assignments parse_set_clause(Parser& parser) {
  parser.expect(TokenKind::Set);
  return parse_assignments(parser, parse_expr);
}

OptionalExpr accept_where(Parser& parser) { return parser.accept(TokenKind::Where) ? parse_expr(parser) : nullptr; }

bool at_query(const Parser& parser) { return parser.at(TokenKind::Select) || parser.at(TokenKind::With); }

SqlStatement parse_on_conflict(Parser& parser, Insert insert) {
  InsertOnConflict upsert{std::move(insert.table), std::move(insert.columns), std::move(insert.values), {}, {}};
  parser.expect_word("CONFLICT", "Expected CONFLICT after ON");
  upsert.conflict_columns = parse_identifier_list(parser);
  parser.expect_word("DO", "Expected DO after conflict target");
  if (parser.accept(TokenKind::Update)) {
    upsert.do_update = parse_set_clause(parser);
  } else {
    parser.expect_word("NOTHING", "Expected UPDATE or NOTHING after DO");
  }
  return upsert;
}

SqlStatement parse_insert_values(Parser& parser, Insert insert) {
  if (insert.columns && parser.at_word("DEFAULT")) parser.fail_at("INSERT DEFAULT VALUES cannot use a column list");
  const bool only_defaults = parser.accept_word("DEFAULT");
  parser.expect(TokenKind::Values);
  if (only_defaults) {
    insert.columns.emplace();
    insert.values.row_ends.push_back(0);
    return insert;
  }
  insert.values = parse_value_rows(parser);
  if (parser.accept(TokenKind::On)) return parse_on_conflict(parser, std::move(insert));
  return insert;
}

/// Reads what stands between OVERWRITE and the query.
InsertOverwrite parse_overwrite_target(Parser& parser) {
  parser.accept(TokenKind::Table);
  InsertOverwrite insert{parse_table_name(parser), {}, {}};
  if (!parser.accept(TokenKind::Partition)) return insert;
  size_t position = 0;
  auto parse_value = [&](Parser&) {
    if (auto spelling = parser.parameter_text()) insert.spellings.emplace_back(position, std::move(*spelling));
    ++position;
    return parse_literal_value(parser);
  };
  insert.partition = parser.in_parentheses([&](Parser&) { return parse_assignments(parser, parse_value); });
  return insert;
}

SqlStatement parse_insert_overwrite(Parser& parser) {
  InsertOverwrite insert = parse_overwrite_target(parser);
  if (!at_query(parser)) parser.fail("INSERT OVERWRITE requires SELECT or WITH query");
  insert.query = parse_inner_statement(parser);
  return insert;
}

template <class Plain, class General>
SqlStatement parse_copy_options(Parser& parser, std::string table, std::string path) {
  using enum TokenKind;
  std::string format = copy_format_of(path);
  Options options;
  if (parser.accept(LParen)) {
    do {
      std::string key = ascii_lower(parser.expect_identifier());
      if (key == "format") {
        format = ascii_upper(parser.expect_identifier());
      } else {
        options.emplace_back(std::move(key), accept_setting(parser, {StringLit, IntLit, True, False}).value_or("true"));
      }
    } while (parser.accept(Comma));
    parser.expect(RParen);
  }
  if (format == "PARQUET" && options.empty()) return Plain{std::move(table), std::move(path)};
  return General{std::move(table), std::move(path), std::move(format), std::move(options)};
}

}  // namespace

std::string copy_format_of(std::string_view path) {
  constexpr std::pair<std::string_view, std::string_view> kFormats[] = {
      {".csv", "CSV"}, {".tsv", "CSV"}, {".json", "JSON"}, {".jsonl", "JSON"}, {".ndjson", "JSON"}};
  const std::string lower = ascii_lower(path);
  for (const auto& [extension, format] : kFormats) {
    if (lower.ends_with(extension)) return std::string(format);
  }
  return "PARQUET";
}

SqlStatement parse_insert(Parser& parser) {
  if (parser.accept_word("OVERWRITE")) return parse_insert_overwrite(parser);
  parser.expect(TokenKind::Into);
  Insert insert{parse_table_name(parser), accept_identifier_list(parser), {}};
  if (!at_query(parser)) return parse_insert_values(parser, std::move(insert));
  return InsertSelect{std::move(insert.table), std::move(insert.columns), parse_inner_statement(parser)};
}

SqlStatement parse_multi_insert(Parser& parser) {
  NamedTable table{parse_table_name(parser), {}};
  if (parser.at(TokenKind::Identifier)) table.alias = parser.take_name();
  const FromItem source{std::move(table)};
  HiveMultiInsert statement;
  while (parser.accept(TokenKind::Insert)) {
    if (!parser.accept_word("OVERWRITE")) parser.fail("Hive multi-table INSERT requires OVERWRITE");
    InsertOverwrite insert = parse_overwrite_target(parser);
    if (!parser.at(TokenKind::Select)) parser.fail("Hive multi-table INSERT requires SELECT");
    insert.query = make_statement(parse_select_body(parser, &source));
    statement.inserts.push_back(make_statement(std::move(insert)));
  }
  if (statement.inserts.empty()) parser.fail("Expected INSERT after Hive multi-table FROM");
  return statement;
}

SqlStatement parse_update(Parser& parser) {
  return Update{parse_table_name(parser), parse_set_clause(parser), accept_where(parser)};
}

SqlStatement parse_delete(Parser& parser) {
  parser.expect(TokenKind::From);
  return Delete{parse_table_name(parser), accept_where(parser)};
}

SqlStatement parse_copy(Parser& parser) {
  std::string table = parser.expect_identifier();
  if (!parser.at(TokenKind::To) && !parser.at(TokenKind::From) && !parser.at(TokenKind::Identifier)) {
    parser.fail("Expected TO or FROM after COPY table");
  }
  const std::string direction = ascii_upper(parser.take_name());
  auto path = parser.accept_string();
  if (!path) parser.fail("Expected file path string after COPY table TO/FROM");
  if (direction == "TO") return parse_copy_options<CopyToParquet, CopyExport>(parser, std::move(table), *path);
  if (direction == "FROM") return parse_copy_options<CopyFromParquet, CopyImport>(parser, std::move(table), *path);
  parser.fail("Expected TO or FROM in COPY statement");
}

}  // namespace quorvane::sql
