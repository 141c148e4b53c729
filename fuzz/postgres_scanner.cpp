// Any text is safe to scan and to examine as the PostgreSQL server does, and the scanner finds the same semicolons as
// the SQL tokenizer wherever that accepts the text.

#include <algorithm>
#include <stdexcept>

#include "fuzz.h"
#include "query/parser/tokens.h"
#include "server/postgres/catalog.h"
#include "server/postgres/parameters.h"
#include "server/postgres/query_handler.h"

namespace quorvane::fuzz {

std::vector<std::string> seeds() {
  return {
      "SELECT 'a;''b', \"c;\", `d;` FROM t /* ; */ WHERE e LIKE $1 LIMIT $2; -- ;\nUSE \"Sales Db\"",
      "BEGIN ISOLATION LEVEL READ COMMITTED, READ ONLY; SAVEPOINT \"a\"; ROLLBACK WORK TO a; RELEASE a; END",
      "SELECT pg_catalog.version(), current_schema; SHOW search_path; SET x TO 1",
      "SELECT c.relname FROM (pg_catalog.pg_class AS c JOIN pg_namespace n ON n.oid = c.oid), "
      "information_schema.tables",
      "SELECT t.oid::regtype FROM pg_type t WHERE typname = 'int4' AND typname !~ '^pg_'",
  };
}

void run(std::string_view text) {
  using namespace postgres;
  Session session(Database::open("quorvane_memory:scanner"));
  ExecutorContext context(session);
  context.cancelled = true;  // Catalog queries are translated and bound, but not run.

  for (const ScannedStatement& statement : scan_statements(text)) {
    parse_use_database_command(statement);
    const std::vector<sql::Parameter> parameters = stand_in_parameters(statement);
    try {
      parse_transaction_statement(statement);
      emulated_answer(statement, parameters, context);
    } catch (const Error&) {
    }
    const std::vector<sql::Token> tokens = sql::tokenize_sql(statement.text, parameters);
    if (tokens.size() == 1 || std::ranges::count(tokens, sql::TokenKind::Semicolon, &sql::Token::kind) > 0)
      throw std::logic_error("the scanner and the tokenizer split this text differently");
  }
}

}  // namespace quorvane::fuzz
