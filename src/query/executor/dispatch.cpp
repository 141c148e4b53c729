#include "query/executor/dispatch.h"

#include "base/at_exit.h"
#include "base/error.h"
#include "data/storage_error.h"
#include "query/executor/select/query.h"
#include "query/executor/statements/statements.h"
#include "query/expressions/variables.h"
#include "txn/transaction.h"

namespace quorvane {
namespace {

ExecutionResult execute_cte(const sql::Cte& cte, ExecutorContext& context) {
  context.with.push_back(&cte);
  AtExit leave([&] { context.with.pop_back(); });
  return execute_statement(*cte.main, context);
}

ExecutionResult execute_multi_insert(const sql::HiveMultiInsert& statement, ExecutorContext& context) {
  ExecutionResult result;
  auto run_branches = [&] {
    for (const auto& insert : statement.inserts) {
      context.forget_snapshots();
      result = execute_statement(*insert, context);
    }
  };
  context.transaction ? context.transaction->all_or_none(run_branches) : run_branches();
  return result;
}

ExecutionResult execute_drop_table(const sql::DropTable& statement, ExecutorContext& context) {
  TableRef table = context.session.resolve(statement.table);
  TablePtr known = context.transaction ? table.database->find_table(table.name) : nullptr;
  if (!context.session.drop_table(table, context) && !statement.if_exists) throw table_does_not_exist(statement.table);
  if (known) context.transaction->forget(known);
  return ExecutionResult::count(0);
}

ExecutionResult execute_set(const sql::SetVariable& statement, ExecutorContext&) {
  set_session_variable(statement.name, statement.value);
  return ExecutionResult::count(0);
}

ExecutionResult execute_reset(const sql::ResetVariable& statement, ExecutorContext&) {
  reset_session_variable(statement.name);
  return ExecutionResult::count(0);
}

// Transactions are controlled between statements, by `execute_sql`. These overloads are reached only from within
// another statement: after WITH or EXPLAIN ANALYZE.

ExecutionResult refuse_commit(const sql::Commit&, ExecutorContext&) {
  throw Error{ErrorKind::invalid_input, "COMMIT requires txn_id context - use execute_commit_txn()"};
}

ExecutionResult refuse_rollback(const sql::Rollback&, ExecutorContext&) {
  throw Error{ErrorKind::invalid_input, "ROLLBACK requires txn_id context - use execute_rollback_txn()"};
}

template <class Statement>
ExecutionResult refuse_control(const Statement&, ExecutorContext&) {
  throw Error{ErrorKind::invalid_input,
              "BEGIN and savepoints must be statements of their own: remove the WITH or EXPLAIN ANALYZE before them"};
}

/// Wraps a function as an overload for the kind of statement that it takes.
template <auto execute>
struct Executor;

template <class Statement, ExecutionResult (*execute)(const Statement&, ExecutorContext&)>
struct Executor<execute> {
  ExecutionResult operator()(const Statement& statement, ExecutorContext& context) const {
    return execute(statement, context);
  }
};

template <auto... executors>
using ExecutorTable = sql::Overloaded<Executor<executors>...>;

// clang-format off
using Executors = ExecutorTable<
    execute_alter_table,
    execute_analyze_table,
    execute_copy_export,
    execute_copy_to_parquet,
    execute_create_fts_index,
    execute_create_index,
    execute_create_table,
    execute_create_table_as,
    execute_create_view,
    execute_cte,
    execute_delete,
    execute_describe,
    execute_disable_fts_index,
    execute_drop_fts_index,
    execute_drop_index,
    execute_drop_table,
    execute_drop_view,
    execute_enable_fts_index,
    execute_explain,
    execute_insert,
    execute_insert_on_conflict,
    execute_insert_overwrite,
    execute_insert_select,
    execute_multi_insert,
    execute_pragma,
    execute_reindex,
    execute_reset,
    execute_set,
    execute_show_columns,
    execute_show_databases,
    execute_show_fts_indexes,
    execute_show_tables,
    execute_truncate_table,
    execute_update,
    import_file_into_table,
    import_parquet_into_table,
    refuse_commit,
    refuse_control<sql::BeginTransaction>,
    refuse_control<sql::ReleaseSavepoint>,
    refuse_control<sql::RollbackToSavepoint>,
    refuse_control<sql::Savepoint>,
    refuse_rollback
>;
// clang-format on

}  // namespace

ExecutionResult execute_statement(const sql::SqlStatement& statement, ExecutorContext& context) {
  // A kind of statement that is missing from the table does not compile.
  return statement.visit([&]<class Kind>(const Kind& kind) {
    if constexpr (std::is_same_v<Kind, sql::SelectStatement> || std::is_same_v<Kind, sql::UnionStatement>)
      return ExecutionResult::rows(run_query(statement, context));
    else
      return Executors{}(kind, context);
  });
}

}  // namespace quorvane
