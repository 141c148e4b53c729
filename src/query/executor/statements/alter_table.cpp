#include "query/executor/statements/alter_table.h"

#include <algorithm>

#include "data/storage_error.h"
#include "fts/manager.h"
#include "query/executor/statements/check_conditions.h"
#include "query/executor/statements/statements.h"
#include "query/planner/plan_feedback.h"
#include "storage/constraints/foreign_keys.h"
#include "storage/index/index_manager.h"
#include "storage/table/table_writer.h"
#include "txn/transaction.h"

namespace quorvane {
namespace {

void alter(const TableRef& target, FunctionRef<SchemaChange(Table&, const TableSchema&)> plan, CallContext& context) {
  TablePtr table = target.table();
  TableLocks locks(related_tables(table), context);  // They outlast the writer, for the catalog of indexes.
  TableWriter writer(table, context);
  SchemaPtr before = writer.schema();
  SchemaChange change = plan(*table, *before);
  auto publish = [&] {
    writer.alter(change);
    writer.publish();
  };
  IndexManager(*table).follow_columns(*before, change, publish);
  forget_planner_state(*table);
}

/// `after` is the table's next schema: a key of its own that goes with the change doesn't count.
void refuse_if_referenced(Table& table, std::string_view column, std::string_view verb, const TableSchema& after) {
  for (const Reference& reference : references_to(table)) {
    bool is_gone = reference.table.get() == &table && !after.column_index_by_name(reference.column);
    if (reference.referenced_column == column && !is_gone)
      throw Error{ErrorKind::invalid_input,
                  "Cannot ",
                  verb,
                  " column '",
                  column,
                  "': the FOREIGN KEY of '",
                  reference.table->name(),
                  ".",
                  reference.column,
                  "' refers to it"};
  }
}

void refuse_if_checked(std::string_view dropped, const TableSchema& after) {
  for (const Column& column : after.columns)
    if (column.constraints.check && check_reads(*column.constraints.check, dropped))
      throw Error{ErrorKind::invalid_input,
                  "Cannot drop column '",
                  dropped,
                  "': the CHECK of column '",
                  column.name,
                  "' reads it"};
}

SchemaChange plan_drop(Table& table, const TableSchema& schema, std::span<const std::string> names) {
  SchemaChange change = drop_columns(schema, names);
  for (const std::string& name : names) {
    refuse_if_referenced(table, name, "drop", change.schema);
    refuse_if_checked(name, change.schema);
  }
  return change;
}

}  // namespace

void add_table_column(const TableRef& target, Column column, CallContext& context) {
  alter(
      target, [&](Table&, const TableSchema& schema) { return add_column(schema, std::move(column)); }, context);
}

void add_missing_columns(const TableRef& target, const TableSchema& wanted, ExecutorContext& context) {
  const TablePtr table = target.table();
  if (context.transaction) context.transaction->require_writable();
  const SchemaPtr seen = context.transaction ? context.transaction->snapshot(table)->schema : table->schema();
  for (const Column& column : wanted.columns) {
    if (seen->column_index_by_name(column.name)) continue;
    if (!table->schema()->column_index_by_name(column.name)) add_table_column(target, column, context);
    if (context.transaction) context.transaction->follow_added_columns(table, context);
    context.forget_snapshots();
  }
}

void drop_table_columns(const TableRef& target, std::span<const std::string> names, CallContext& context) {
  auto plan = [&](Table& table, const TableSchema& schema) { return plan_drop(table, schema, names); };
  alter(target, plan, context);
}

void add_quantized_column(const TableRef& target, Column column, std::string_view source, CallContext& context) {
  auto plan = [&](Table&, const TableSchema& schema) { return add_derived_column(schema, std::move(column), source); };
  alter(target, plan, context);
}

void drop_quantized_column(const TableRef& target, const std::string& name, CallContext& context) {
  auto plan = [&](Table& table, const TableSchema& schema) {
    return plan_drop(table, schema, {&registered_derivation(schema, name).target, 1});
  };
  alter(target, plan, context);
}

const VectorDerivation& registered_derivation(const TableSchema& schema, std::string_view name) {
  auto found = std::ranges::find(schema.vector_derivations, name, &VectorDerivation::target);
  if (found != schema.vector_derivations.end()) return *found;
  throw Error{ErrorKind::invalid_input, "column '", name, "' is not a registered quantized accelerator"};
}

void rename_table_column(const TableRef& target, std::string_view from, std::string_view to, CallContext& context) {
  if (from == to && target.table()->schema()->column_index_by_name(from)) return;
  auto plan = [&](Table& table, const TableSchema& schema) {
    SchemaChange change = rename_column(schema, from, to);
    refuse_if_referenced(table, from, "rename", schema);
    for (Column& column : change.schema.columns)
      if (auto& check = column.constraints.check) check = rename_in_check(*check, from, to);
    return change;
  };
  alter(target, plan, context);
  fts::fts_after_rename_column(target, from, to, context);
}

ExecutionResult execute_alter_table(const sql::AlterTable& statement, ExecutorContext& context) {
  TableRef target = context.session.resolve(statement.table);
  if (!target.database->find_table(target.name)) throw table_does_not_exist(statement.table);
  if (context.transaction && !statement.operation.is<sql::AddColumn>() &&
      context.transaction->has_changed(target.table()))
    throw Error{ErrorKind::invalid_input, "Cannot alter table '", statement.table,
                "': the open transaction has changed its rows; COMMIT or ROLLBACK first"};
  statement.operation.visit(sql::Overloaded{
      [&](const sql::AddColumn& add) {
        add_table_column(target, {add.name, traits(add.data_type).stored_as}, context);
      },
      [&](const sql::DropColumn& drop) { drop_table_columns(target, std::span(&drop.name, 1), context); },
      [&](const sql::RenameColumn& rename) {
        rename_table_column(target, rename.old_name, rename.new_name, context);
      }});
  if (context.transaction) context.transaction->follow_added_columns(target.table(), context);
  return ExecutionResult::count(0);
}

}  // namespace quorvane
