// UPDATE. The rows are found once, and all right-hand sides read them as they were.

#include <arrow/record_batch.h>

#include "query/executor/statements/assignments.h"
#include "query/executor/statements/change_rows.h"
#include "query/executor/statements/statements.h"
#include "storage/format/segment.h"

namespace quorvane {
namespace {

std::vector<sql::ExprPtr> columns_to_copy(std::span<const Assignment> assignments, const TableSchema& schema) {
  std::vector<sql::ExprPtr> columns;
  for (const Assignment& assignment : assignments) {
    const auto* source = std::get_if<Assignment::OldCell>(&assignment.source);
    if (!source) continue;
    std::string name(source->column == kIdColumn ? kIdColumnName : schema.columns[source->column].name);
    columns.push_back(sql::make_expr(sql::Column{{"", std::move(name)}}));
  }
  return columns;
}

PlannedChange plan_update(const sql::Update& update, const TableRef& table, const SnapshotPtr& now,
                          ExecutorContext& context) {
  auto [assignments, refusal] = bind_assignments(update.assignments, update.table, *now->schema);
  BatchPtr rows = matching_rows(table, now, update.where_clause, columns_to_copy(assignments, *now->schema), context);
  PlannedChange planned{{}, static_cast<uint64_t>(rows->num_rows())};
  if (planned.count == 0) return planned;
  if (refusal) throw *refusal;
  int copied = 0;
  for (const auto& [column, source] : assignments) {
    if (const Value* literal = std::get_if<Value>(&source))
      planned.change.updates.push_back({ids_in(*rows->column(0)), column, *literal});
    else
      planned.change.updates.push_back({ids_in(*rows->column(0)), column, rows->column(++copied)});
  }
  return planned;
}

}  // namespace

ExecutionResult execute_update(const sql::Update& update, ExecutorContext& context) {
  TableRef table = context.session.resolve(update.table);
  return change_rows(
      table, [&](const SnapshotPtr& now) { return plan_update(update, table, now, context); }, context);
}

}  // namespace quorvane
