#include "server/postgres/transaction_block.h"

#include <algorithm>

#include "base/at_exit.h"
#include "base/strings.h"
#include "query/executor/execute_sql.h"
#include "query/executor/statements/transaction_control.h"
#include "query/parser/parse.h"
#include "txn/transaction.h"

namespace quorvane::postgres {
namespace {

constexpr std::string_view kTransactionModes[] = {"ISOLATION", "LEVEL",      "SERIALIZABLE", "REPEATABLE",
                                                  "READ",      "COMMITTED",  "UNCOMMITTED",  "ONLY",
                                                  "WRITE",     "DEFERRABLE", "NOT",          ","};

std::optional<sql::SqlStatement> parse_transaction_modes(std::span<const Lexeme> modes) {
  sql::BeginTransaction begin;
  for (const Lexeme& lexeme : modes) {
    if (std::ranges::none_of(kTransactionModes, [&](std::string_view mode) { return lexeme.is(mode); })) return {};
    begin.read_only |= lexeme.is("ONLY");
  }
  return begin;
}

/// A savepoint's name is the last word. PostgreSQL folds it to lower case unless it is quoted, which our SQL doesn't.
sql::SqlStatement parse_with_folded_name(const Lexeme& first, std::span<const Lexeme> rest) {
  std::string text(first.text);
  for (const Lexeme& lexeme : rest) {
    const bool is_folded = &lexeme == &rest.back() && lexeme.kind == LexemeKind::word;
    text += is_folded ? concat(" \"", lexeme.value(), '"') : concat(' ', lexeme.text);
  }
  return sql::parse_sql(text);
}

}  // namespace

std::optional<sql::SqlStatement> parse_transaction_statement(const ScannedStatement& statement) {
  const Lexeme& first = statement[0];
  std::span<const Lexeme> rest = std::span(statement.lexemes).subspan(1);
  if (first.is("SAVEPOINT") || first.is("RELEASE")) return parse_with_folded_name(first, rest);

  if (statement[1].is("WORK") || statement[1].is("TRANSACTION")) rest = rest.subspan(1);
  if (first.is("BEGIN")) return parse_transaction_modes(rest);
  if (first.is("ROLLBACK")) return parse_with_folded_name(first, rest);
  if ((first.is("COMMIT") || first.is("END")) && rest.empty()) return sql::Commit{};
  return std::nullopt;
}

ExecutionResult TransactionBlock::execute(const sql::SqlStatement& statement) {
  if (controls_transaction(statement)) {
    control(statement);
    return ExecutionResult::count(0);
  }
  const bool writes_rows = changes_rows(statement) || statement.is<sql::CreateTableAs>();
  if (state_ != State::deferred || !writes_rows) return run(statement);
  if (read_only_) {
    // The engine refuses the change. Its transaction need not outlive that, since it can hold nothing.
    context_.session.transaction().begin(read_only_);
    AtExit end([&] { context_.session.transaction().roll_back(); });
    return run(statement);
  }
  begin_in_engine();
  return run(statement);
}

void TransactionBlock::control(const sql::SqlStatement& statement) {
  if (const auto* begin = statement.as<sql::BeginTransaction>()) {
    if (is_open()) return;
    state_ = State::deferred;
    read_only_ = begin->read_only;
    deferred_savepoints_.clear();
  } else if (statement.is<sql::Commit>() || statement.is<sql::Rollback>()) {
    // A COMMIT that fails has ended the transaction too. One that is cancelled before it starts has not.
    AtExit end([&] { context_.session.transaction().roll_back(); });
    if (std::exchange(state_, State::idle) == State::begun) run(statement);
  } else if (state_ == State::begun) {
    run(statement);
  } else if (state_ == State::deferred) {
    control_deferred_savepoints(statement);
  }
}

void TransactionBlock::control_deferred_savepoints(const sql::SqlStatement& statement) {
  std::vector<std::string>& names = deferred_savepoints_;
  auto newest = [&](const std::string& name) {
    auto found = std::find(names.rbegin(), names.rend(), name);
    if (found == names.rend()) throw savepoint_not_found(name);
    return found.base() - 1;
  };
  if (const auto* savepoint = statement.as<sql::Savepoint>()) names.push_back(savepoint->name);
  if (const auto* release = statement.as<sql::ReleaseSavepoint>()) names.erase(newest(release->name));
  if (const auto* rollback = statement.as<sql::RollbackToSavepoint>())
    names.erase(newest(rollback->name) + 1, names.end());
}

void TransactionBlock::begin_in_engine() {
  run(sql::BeginTransaction{});
  state_ = State::begun;
  for (const std::string& name : deferred_savepoints_) run(sql::Savepoint{name});
}

ExecutionResult TransactionBlock::run(const sql::SqlStatement& statement) {
  return execute_sql(std::span(&statement, 1), context_);
}

}  // namespace quorvane::postgres
