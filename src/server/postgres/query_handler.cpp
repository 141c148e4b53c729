#include "server/postgres/query_handler.h"

#include <arrow/record_batch.h>

#include <algorithm>

#include "base/assert.h"
#include "base/at_exit.h"
#include "base/error.h"
#include "base/fork.h"
#include "query/executor/preparse_paths.h"
#include "query/parser/parse.h"
#include "server/postgres/catalog.h"
#include "server/server_options.h"
#include "storage/side_files/table_paths.h"

namespace quorvane::postgres {
namespace {

/// A statement that is answered with a tag instead of rows.
struct Command {
  std::string_view start;
  std::string_view tag;
  bool has_count = false;
};

// The first that matches counts.
constexpr Command kCommands[] = {
    {.start = "INSERT", .tag = "INSERT 0", .has_count = true},
    {.start = "DELETE", .tag = "DELETE", .has_count = true},
    {.start = "UPDATE", .tag = "UPDATE", .has_count = true},
    {"CREATE INDEX", "CREATE INDEX"},
    {"CREATE", "CREATE TABLE"},
    {"DROP", "DROP TABLE"},
    {"ALTER", "ALTER TABLE"},
    {"TRUNCATE", "TRUNCATE TABLE"},
    {"BEGIN", "BEGIN"},
    {"COMMIT", "COMMIT"},
    {"ROLLBACK", "ROLLBACK"},
    {"SAVEPOINT", "SAVEPOINT"},
    {"RELEASE", "RELEASE"},
};

bool starts_with_ignoring_case(std::string_view text, std::string_view start) {
  return equals_ignoring_case(text.substr(0, start.size()), start);
}

const Command* find_command(const ScannedStatement& statement) {
  auto matches = [&](const Command& command) { return starts_with_ignoring_case(statement.text, command.start); };
  auto found = std::ranges::find_if(kCommands, matches);
  return found == std::end(kCommands) ? nullptr : found;
}

using Tokens = std::vector<sql::Token>;

/// Our SQL needs no semicolon between two statements, so there may be several.
std::vector<sql::SqlStatement> parse(const ScannedStatement& statement, const Tokens& tokens,
                                     std::span<const sql::Parameter> parameters) {
  std::vector<sql::SqlStatement> statements = sql::parse_tokens(statement.text, tokens, parameters);
  QV_ASSERT(!statements.empty());
  return statements;
}

/// Answers a read by `_id`, by a key or with a LIMIT from its signature, without parsing it. Returns null for other
/// reads, which may be large, and stream.
BatchPtr try_short_read(const ScannedStatement& statement, const Tokens& tokens,
                        std::span<const sql::Parameter> parameters, ExecutorContext& context) {
  const QuerySignature signature = query_signature(statement.text, tokens, parameters);
  if (signature.is_lookup) return try_key_lookup(signature, context);
  // A signature doesn't know that a parameter which reads as a number may also stand for a text.
  const bool is_short = !signature.ids.empty() || (signature.limit != kNoLimit && parameters.empty());
  if (!is_short) return nullptr;
  return try_preparse_paths(signature, context).value_or(ExecutionResult{}).batch;
}

/// Tells whether a placeholder stands in a select list, where its value may become the name of a column.
bool has_placeholder_in_select_list(const ScannedStatement& statement) {
  std::vector<bool> in_list = {false};  // One for each open parenthesis, after that of the statement.
  for (const Lexeme& lexeme : statement.lexemes) {
    if (lexeme.is("(")) in_list.push_back(false);
    if (lexeme.is(")") && in_list.size() > 1) in_list.pop_back();
    if (lexeme.is("SELECT") || lexeme.is("FROM")) in_list.back() = lexeme.is("SELECT");
    if (lexeme.kind == LexemeKind::placeholder && std::ranges::count(in_list, true) > 0) return true;
  }
  return false;
}

std::string cache_key(const ScannedStatement& statement, std::span<const sql::Parameter> parameters) {
  std::string key = concat(statement.text, '\0');
  for (const sql::Parameter& parameter : parameters)
    key += {static_cast<char>(parameter.value.kind()), static_cast<char>(parameter.text.has_value())};
  return key;
}

}  // namespace

std::optional<std::string> parse_use_database_command(const ScannedStatement& statement) {
  const std::string_view text = statement.text;
  std::string_view name;
  if (starts_with_ignoring_case(text, "USE ")) {
    name = trim(text.substr(4));
    for (const char quote : {'"', '\'', '`'}) {
      while (name.starts_with(quote)) name.remove_prefix(1);
      while (name.ends_with(quote)) name.remove_suffix(1);
    }
  } else if (starts_with_ignoring_case(text, "\\c ") || starts_with_ignoring_case(text, "\\c\t")) {
    name = trim(text.substr(3));
  } else {
    return std::nullopt;
  }
  return is_utf8(name) ? std::optional(sanitized_file_name(name)) : std::nullopt;
}

PgQueryHandler::PgQueryHandler(DatabasePtr root, ResultSchemaCache& schemas)
    : session_(std::move(root)), schemas_(schemas) {
  use_database("default");
}

std::string PgQueryHandler::execute_pg_query(const ScannedStatement& statement,
                                             std::span<const sql::Parameter> parameters, BatchSink& sink) {
  const EngineGuard guard;
  AtExit release_tables([&] { context_.forget_snapshots(); });
  const Command* command = find_command(statement);
  const uint64_t count = run(statement, parameters, command ? nullptr : &sink);
  if (!command) return concat("SELECT ", count);
  return command->has_count ? concat(command->tag, ' ', count) : std::string(command->tag);
}

uint64_t PgQueryHandler::run(const ScannedStatement& scanned, std::span<const sql::Parameter> parameters,
                             BatchSink* sink) {
  ExecutionResult result;
  if (const std::optional<sql::SqlStatement> control = parse_transaction_statement(scanned)) {
    block_.execute(*control);
    if (sink) result.batch = empty_result_batch();
  } else if (BatchPtr emulated = emulated_answer(scanned, parameters, context_)) {
    result.batch = std::move(emulated);
  } else {
    const Tokens tokens = sql::tokenize_sql(scanned.text, parameters);
    result.batch = try_short_read(scanned, tokens, parameters, context_);
    if (!result.batch) {
      const std::vector<sql::SqlStatement> statements = parse(scanned, tokens, parameters);
      for (const sql::SqlStatement& statement : statements) {
        if (sink && &statement == &statements.back())
          if (const StreamingSelectOutcome rows = execute_streaming_select(statement, context_, *sink)) return *rows;
        result = block_.execute(statement);
      }
    }
  }
  if (sink) return deliver_in_slices(result_to_record_batch(result), *sink);
  return result.batch ? result.batch->num_rows() : result.affected;
}

ArrowSchemaPtr PgQueryHandler::describe(const ScannedStatement& statement, std::span<const sql::Parameter> parameters) {
  if (find_command(statement)) return nullptr;
  const EngineGuard guard;
  AtExit release_tables([&] { context_.forget_snapshots(); });
  try {
    return describe_rows(statement, parameters);
  } catch (const Error&) {
    return nullptr;
  }
}

ArrowSchemaPtr PgQueryHandler::describe_rows(const ScannedStatement& scanned,
                                             std::span<const sql::Parameter> parameters) {
  if (parse_transaction_statement(scanned)) return empty_result_batch()->schema();
  if (const BatchPtr emulated = emulated_answer(scanned, parameters, context_)) return emulated->schema();
  auto last_statement = [&] {
    return std::move(parse(scanned, sql::tokenize_sql(scanned.text, parameters), parameters).back());
  };
  if (has_placeholder_in_select_list(scanned)) return describe_statement(last_statement(), context_);
  return schemas_.describe(cache_key(scanned, parameters), last_statement, context_);
}

void PgQueryHandler::use_database(std::string_view name) {
  const EngineGuard guard;
  DatabasePtr database = session_.root()->named(name);
  session_.use_database(database);
  session_.use_table(TableRef{std::move(database), std::string(kServedTable)});
}

}  // namespace quorvane::postgres
