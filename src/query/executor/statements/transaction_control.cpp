#include "query/executor/statements/transaction_control.h"

#include "base/error.h"
#include "txn/transaction.h"

namespace quorvane {
namespace {

Error without_transaction(std::string_view statement) {
  return Error{ErrorKind::invalid_input, statement, " without active transaction"};
}

}  // namespace

bool controls_transaction(const sql::SqlStatement& statement) {
  return statement.is<sql::BeginTransaction>() || statement.is<sql::Commit>() || statement.is<sql::Rollback>() ||
         statement.is<sql::Savepoint>() || statement.is<sql::ReleaseSavepoint>() ||
         statement.is<sql::RollbackToSavepoint>();
}

bool changes_rows(const sql::SqlStatement& statement) {
  using namespace sql;
  if (const auto* with = statement.as<Cte>()) return changes_rows(*with->main);
  return statement.visit([]<class Kind>(const Kind&) {
    return sql::OneOf<Insert, InsertOnConflict, InsertSelect, InsertOverwrite, HiveMultiInsert, Update, Delete,
                      TruncateTable, CopyImport, CopyFromParquet>::kHolds<Kind>;
  });
}

std::optional<ExecutionResult> control_transaction(const sql::SqlStatement& statement, TransactionSlot& slot,
                                                   ExecutorContext& context) {
  auto inside = [&](std::string_view words, void (Transaction::*step)(std::string_view), std::string_view name) {
    slot.run([&](Transaction* transaction) {
      if (!transaction) throw without_transaction(words);
      (transaction->*step)(name);
    });
    return ExecutionResult::count(0);
  };
  if (const auto* begin = statement.as<sql::BeginTransaction>())
    return ExecutionResult::count(slot.begin(begin->read_only));
  if (statement.is<sql::Commit>()) {
    std::optional<uint64_t> count = slot.commit(context, &context.written_tables);
    if (!count) throw without_transaction("COMMIT");
    return ExecutionResult::count(*count);
  }
  if (statement.is<sql::Rollback>()) {
    if (!slot.roll_back()) throw without_transaction("ROLLBACK");
    return ExecutionResult::count(0);
  }
  if (const auto* savepoint = statement.as<sql::Savepoint>())
    return inside("SAVEPOINT", &Transaction::savepoint, savepoint->name);
  if (const auto* release = statement.as<sql::ReleaseSavepoint>())
    return inside("RELEASE SAVEPOINT", &Transaction::release, release->name);
  if (const auto* rollback = statement.as<sql::RollbackToSavepoint>())
    return inside("ROLLBACK TO SAVEPOINT", &Transaction::roll_back_to, rollback->name);
  return std::nullopt;
}

}  // namespace quorvane
