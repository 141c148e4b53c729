// CREATE, DROP, ALTER and TRUNCATE.
#include "base/numbers.h"
#include "query/parser/grammar.h"

namespace quorvane::sql {
namespace {

bool accept_if_exists(Parser& parser) {
  if (!parser.accept(TokenKind::If)) return false;
  parser.expect(TokenKind::Exists);
  return true;
}

bool accept_if_not_exists(Parser& parser) {
  if (!parser.accept(TokenKind::If)) return false;
  parser.expect(TokenKind::Not);
  parser.expect(TokenKind::Exists);
  return true;
}

bool accept_temporary(Parser& parser) { return parser.accept_word("TEMP") || parser.accept_word("TEMPORARY"); }

std::string parse_on_table(Parser& parser) {
  parser.expect(TokenKind::On);
  return parser.expect_identifier();
}

/// Reads INDEX ON table after FTS.
std::string parse_fts_table(Parser& parser, std::string_view verb) {
  if (!parser.accept(TokenKind::Index) && !parser.accept_word("INDEX")) {
    parser.fail_got(concat("Expected INDEX after ", verb, " FTS"));
  }
  return parse_on_table(parser);
}

SqlStatement parse_create_table(Parser& parser, bool temp) {
  temp = temp || accept_temporary(parser);
  const bool if_not_exists = accept_if_not_exists(parser);
  std::string table = parse_table_name(parser);
  if (parser.accept(TokenKind::As)) {
    return CreateTableAs{std::move(table), parse_inner_statement(parser), if_not_exists, temp};
  }
  std::vector<ColumnDef> columns;
  if (parser.accept(TokenKind::LParen)) {
    columns = parser.comma_list(parse_column_def);
    parser.expect(TokenKind::RParen);
  } else if (!parser.at(TokenKind::Semicolon) && !parser.at(TokenKind::Eof)) {
    parser.fail_at("Expected '(' or AS after the name of the table");
  }
  return CreateTable{std::move(table), std::move(columns), if_not_exists, temp};
}

SqlStatement parse_create_view(Parser& parser) {
  std::string name = parser.expect_identifier();
  parser.expect(TokenKind::As);
  if (!parser.at(TokenKind::Select)) parser.fail_at("Expected SELECT after AS");
  return CreateView{std::move(name), parse_select(parser)};
}

SqlStatement parse_create_index(Parser& parser, bool unique) {
  CreateIndex index;
  index.unique = unique;
  index.if_not_exists = accept_if_not_exists(parser);
  index.name = parser.expect_identifier();
  index.table = parse_on_table(parser);
  index.columns = parse_identifier_list(parser);
  if (parser.accept(TokenKind::Using)) index.index_type = ascii_upper(parser.expect_identifier());
  return index;
}

void parse_fts_option(Parser& parser, CreateFtsIndex& index) {
  const std::string key = ascii_lower(parser.expect_identifier());
  parser.expect(TokenKind::Eq);
  const auto value = accept_setting(parser, {TokenKind::IntLit, TokenKind::True, TokenKind::False});
  if (!value) parser.fail_got("Expected value in WITH options");
  if (key == "cache_size") index.cache_size = parse_number<uint64_t>(*value).value_or(kDefaultFtsCacheSize);
  if (key == "lazy_load") index.lazy_load = *value == "1" || equals_ignoring_case(*value, "true");
}

SqlStatement parse_create_fts_index(Parser& parser) {
  CreateFtsIndex index{parse_fts_table(parser, "CREATE"), accept_identifier_list(parser)};
  if (parser.accept(TokenKind::With) || parser.accept_word("WITH")) {
    parser.expect(TokenKind::LParen);
    do {
      parse_fts_option(parser, index);
    } while (parser.accept(TokenKind::Comma));
    parser.expect(TokenKind::RParen);
  }
  return index;
}

SqlStatement parse_alter_fts_index(Parser& parser) {
  std::string table = parse_fts_table(parser, "ALTER");
  if (parser.accept_word("ENABLE")) return AlterFtsIndexEnable{std::move(table)};
  if (parser.accept_word("DISABLE")) return AlterFtsIndexDisable{std::move(table)};
  parser.fail_got("Expected ENABLE or DISABLE after ALTER FTS INDEX ON table");
}

AlterTableOp parse_alter_operation(Parser& parser) {
  const auto parse_column = [&] {
    parser.accept(TokenKind::Column);
    return parser.expect_identifier();
  };
  if (parser.accept(TokenKind::Add)) return {AddColumn{parse_column(), parse_data_type(parser)}};
  if (parser.accept(TokenKind::Drop)) return {DropColumn{parse_column()}};
  if (!parser.accept(TokenKind::Rename)) parser.fail_at("Expected ADD, DROP, or RENAME");
  std::string old_name = parse_column();
  parser.expect(TokenKind::To);
  return {RenameColumn{std::move(old_name), parser.expect_identifier()}};
}

}  // namespace

SqlStatement parse_create(Parser& parser) {
  const bool unique = parser.accept(TokenKind::Unique);
  const bool temp = accept_temporary(parser);
  if (parser.accept(TokenKind::Index)) return parse_create_index(parser, unique);
  if (unique) parser.fail_at("Expected INDEX after CREATE UNIQUE");
  if (parser.accept(TokenKind::Table)) return parse_create_table(parser, temp);
  if (parser.accept(TokenKind::View)) return parse_create_view(parser);
  if (parser.accept_word("FTS")) return parse_create_fts_index(parser);
  parser.fail_at("Expected TABLE, VIEW, or INDEX after CREATE");
}

SqlStatement parse_drop(Parser& parser) {
  if (parser.accept(TokenKind::Table)) {
    const bool if_exists = accept_if_exists(parser);
    return DropTable{parse_table_name(parser), if_exists};
  }
  if (parser.accept(TokenKind::Index)) {
    const bool if_exists = accept_if_exists(parser);
    return DropIndex{parser.expect_identifier(), parse_on_table(parser), if_exists};
  }
  if (parser.accept(TokenKind::View)) return DropView{parser.expect_identifier()};
  if (parser.accept_word("FTS")) return DropFtsIndex{parse_fts_table(parser, "DROP")};
  parser.fail_at("Expected TABLE, VIEW, or INDEX after DROP");
}

SqlStatement parse_alter(Parser& parser) {
  if (parser.accept_word("FTS")) return parse_alter_fts_index(parser);
  parser.expect(TokenKind::Table);
  return AlterTable{parse_table_name(parser), parse_alter_operation(parser)};
}

SqlStatement parse_truncate(Parser& parser) {
  parser.expect(TokenKind::Table);
  return TruncateTable{parse_table_name(parser)};
}

}  // namespace quorvane::sql
