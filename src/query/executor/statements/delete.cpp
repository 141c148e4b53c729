// DELETE and TRUNCATE.

#include "query/executor/statements/delete.h"

#include "base/error.h"
#include "query/executor/statements/change_rows.h"
#include "query/executor/statements/statements.h"
#include "storage/constraints/foreign_keys.h"
#include "storage/table/table_writer.h"

namespace quorvane {

ExecutionResult delete_where(const TableRef& table, const sql::ExprPtr& where, ExecutorContext& context) {
  auto plan = [&](const SnapshotPtr& now) {
    if (!where && !context.transaction) check_unreferenced(*table.table());
    RowIds ids = matching_ids(table, now, where, context);
    uint64_t count = ids.size();
    return PlannedChange{{.deletes = std::move(ids)}, count};
  };
  return change_rows(table, plan, context);
}

ExecutionResult execute_delete(const sql::Delete& statement, ExecutorContext& context) {
  return delete_where(context.session.resolve(statement.table), statement.where_clause, context);
}

ExecutionResult execute_truncate_table(const sql::TruncateTable& statement, ExecutorContext& context) {
  TableRef target = context.session.resolve(statement.table);
  TablePtr table = target.database->find_table(target.name);
  if (!table) throw Error{ErrorKind::not_found, "Table does not exist"};
  if (context.transaction) {
    auto plan = [&](const SnapshotPtr& now) {
      return PlannedChange{{.deletes = matching_ids(target, now, nullptr, context)}, 0};
    };
    return change_rows(target, plan, context);
  }
  TableWriter writer(table, context);
  check_unreferenced(*table);
  writer.truncate();
  writer.publish();
  context.written_tables.push_back(table);
  return ExecutionResult::count(0);
}

}  // namespace quorvane
