#include "query/executor/execute_sql.h"

#include "base/at_exit.h"
#include "fts/manager.h"
#include "query/executor/dispatch.h"
#include "query/executor/preparse_paths.h"
#include "query/executor/statements/transaction_control.h"
#include "query/session/statement_cache.h"

namespace quorvane {

ExecutionResult execute_sql(std::string_view text, ExecutorContext& context) {
  return execute_sql(*sql_text(text), context);
}

ExecutionResult execute_sql(const SqlText& text, ExecutorContext& context) {
  context.check_cancelled();
  if (context.use_fast_paths && context.virtual_tables.empty())
    if (std::optional<ExecutionResult> result = try_preparse_paths(text.signature(), context))
      return *std::move(result);
  return execute_sql(text.statements(), context);
}

ExecutionResult execute_sql(std::span<const sql::SqlStatement> statements, ExecutorContext& context) {
  if (statements.empty()) throw no_statement_to_execute();
  TransactionSlot& transaction = context.session.transaction();
  ExecutionResult result;
  std::optional<uint64_t> begun;
  try {
    for (const sql::SqlStatement& statement : statements) {
      context.check_cancelled();
      auto dispatch = [&] { return execute_statement(statement, context); };
      std::optional<ExecutionResult> controlled = control_transaction(statement, transaction, context);
      result = controlled ? *controlled : execute_as_statement(dispatch, context);
      if (statement.is<sql::BeginTransaction>()) begun = result.affected;
      for (const TablePtr& table : std::exchange(context.written_tables, {})) fts::fts_after_write(table, context);
    }
  } catch (...) {
    if (begun && begun == transaction.id()) transaction.roll_back();
    throw;
  }
  return result;
}

Error no_statement_to_execute() { return Error{ErrorKind::invalid_input, "No statement to execute"}; }

ExecutionResult execute_as_statement(FunctionRef<ExecutionResult()> statement, ExecutorContext& context) {
  ExecutionResult result;
  context.session.transaction().run([&](Transaction* transaction) {
    context.begin_statement();
    context.transaction = transaction;
    AtExit leave([&] { context.transaction = nullptr; });
    result = statement();
  });
  return result;
}

}  // namespace quorvane
