#include "query/executor/statements/change_rows.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include "data/storage_error.h"
#include "storage/constraints/foreign_keys.h"
#include "storage/table/table_writer.h"
#include "txn/transaction.h"

namespace quorvane {
namespace {

ExecutionResult publish(TableWriter& writer, PlannedChange planned, ExecutorContext& context) {
  writer.apply(std::move(planned.change));
  writer.publish();
  context.written_tables.push_back(writer.table().shared_from_this());
  return ExecutionResult::count(planned.count);
}

}  // namespace

ExecutionResult change_rows(const TableRef& target, FunctionRef<PlannedChange(const SnapshotPtr&)> plan,
                            ExecutorContext& context) {
  if (context.transaction) {
    SnapshotPtr snapshot = context.snapshot(target);
    if (!snapshot) throw table_does_not_exist(target.name);
    auto [change, count] = plan(snapshot);
    context.transaction->change(target.table(), std::move(change), count, context);
    return ExecutionResult::count(count);
  }
  TableWriter writer(target.table(), context);
  return publish(writer, plan(writer.now()), context);
}

ExecutionResult insert_rows(const TableRef& target, FunctionRef<BatchPtr(const TableSchema&)> plan,
                            ExecutorContext& context) {
  auto insertion = [&](const TableSchema& schema) {
    BatchPtr rows = plan(schema);
    return PlannedChange{{.inserts = rows}, rows ? static_cast<uint64_t>(rows->num_rows()) : 0};
  };
  if (context.transaction)
    return change_rows(
        target, [&](const SnapshotPtr& now) { return insertion(*now->schema); }, context);
  TableWriter writer(target.table(), context);
  return publish(writer, insertion(*writer.schema()), context);
}

ExecutionResult with_query_result(const TableRef& target, const sql::SqlStatement& query, ColumnsBy columns,
                                  FunctionRef<ExecutionResult(const BatchPtr&)> use, ExecutorContext& context) {
  std::optional<TableLocks> locks;
  if (!context.transaction) {
    describe_query(query, context);
    if (context.has_read(target)) {
      TablePtr table = target.table();
      locks.emplace(related_tables(table), context);
      context.forget_snapshots();
      context.pin_snapshot(target, TableWriter(table, context, Locking::alone).now());
    }
  }
  return use(run_query(query, context, columns));
}

RowIds matching_ids(const TableRef& table, const SnapshotPtr& snapshot, const sql::ExprPtr& where,
                    ExecutorContext& context) {
  return ids_in(*matching_rows(table, snapshot, where, {}, context)->column(0));
}

RowIds ids_in(const arrow::Array& ids) {
  const RowId* first = ids.data()->GetValues<RowId>(1);
  return {first, first + ids.length()};
}

}  // namespace quorvane
