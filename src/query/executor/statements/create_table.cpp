// CREATE TABLE, with a list of columns or from a query.

#include "query/executor/statements/create_table.h"

#include <arrow/record_batch.h>

#include "data/defaults.h"
#include "query/executor/select/query.h"
#include "query/executor/statements/check_conditions.h"
#include "query/executor/statements/insert_columns.h"
#include "query/executor/statements/statements.h"
#include "query/session/views.h"
#include "storage/table/table_writer.h"
#include "txn/transaction.h"

namespace quorvane {
namespace {

/// Keeps the first of several defaults, and joins checks by AND.
void add_constraint(Column& column, const sql::ColumnConstraintKind& constraint) {
  ColumnConstraints& to = column.constraints;
  to.not_null |= constraint.is<sql::NotNull>();
  to.primary_key |= constraint.is<sql::PrimaryKey>();
  to.unique |= constraint.is<sql::Unique>();
  to.autoincrement |= constraint.is<sql::Autoincrement>();
  if (const auto* given = constraint.as<sql::Default>(); given && !to.default_value) to.default_value = given->value;
  if (const auto* given = constraint.as<sql::DefaultFunction>(); given && !to.default_value)
    to.default_value = static_cast<DefaultFunction>(given->function);
  if (const auto* given = constraint.as<sql::Check>())
    to.check = to.check ? concat('(', *to.check, ") AND (", given->text, ')') : given->text;
  if (const auto* given = constraint.as<sql::ForeignKey>()) {
    if (to.foreign_key)
      throw Error{ErrorKind::invalid_input, "Column '", column.name,
                  "' has two REFERENCES: a column can refer to only one other"};
    to.foreign_key = {given->ref_table, given->ref_column};
  }
}

TableSchema schema_of(const std::vector<sql::ColumnDef>& definitions, CallContext& context) {
  TableSchema schema;
  for (const sql::ColumnDef& definition : definitions) {
    Column column{definition.name, traits(definition.data_type).stored_as};
    for (const auto& constraint : definition.constraints) add_constraint(column, constraint);
    default_value_of(column, context.now);  // Throws if the default cannot be coerced to the column.
    schema.columns.push_back(std::move(column));
  }
  for (const Column& column : schema.columns) require_usable_check(column, schema, context);
  return schema;
}

/// Makes a table called "default" where other statements would mean the current one by that name.
TableRef place_of_new_table(const std::string& name, bool temporary, Session& session) {
  if (temporary) return {session.temporary_database(), name};
  return name == "default" ? TableRef{session.current_database(), name} : session.resolve(name);
}

/// Runs `create` with the table's place unless there is such a table already.
ExecutionResult create_unless_present(const auto& statement, ExecutorContext& context,
                                      FunctionRef<uint64_t(const TableRef&)> create) {
  TableRef target = place_of_new_table(statement.table, statement.temp, context.session);
  try {
    if (target.database->find_table(target.name))
      throw Error{ErrorKind::already_exists, "Table '", statement.table, "' already exists"};
    return ExecutionResult::count(create(target));
  } catch (const Error& error) {
    if (!statement.if_not_exists || error.kind() != ErrorKind::already_exists ||
        !target.database->find_table(target.name))
      throw;
    return ExecutionResult::count(0);
  }
}

}  // namespace

void create_table(const TableRef& target, TableSchema schema, const BatchPtr& rows, ExecutorContext& context) {
  refuse_name_of_view(*target.database, target.name);
  const bool has_rows = rows && rows->num_rows() > 0;
  if (has_rows && context.transaction) context.transaction->require_writable();
  std::function<void(TableWriter&)> fill;
  if (has_rows && !context.transaction) fill = [&](TableWriter& writer) { writer.apply({.inserts = rows}); };
  target.database->create_table(target.name, std::move(schema), context, fill);
  if (!context.transaction) return;
  context.transaction->forget(target.table());
  if (has_rows) context.transaction->change(target.table(), {.inserts = rows}, rows->num_rows(), context);
}

TableSchema schema_for(const arrow::Schema& result) {
  TableSchema schema;
  for (const auto& field : result.fields()) {
    ColumnType type = column_type_of(*field->type()).value_or(ColumnType::string);
    schema.columns.push_back({field->name(), type == ColumnType::binary ? ColumnType::blob : type});
  }
  return schema;
}

ExecutionResult execute_create_table(const sql::CreateTable& statement, ExecutorContext& context) {
  return create_unless_present(statement, context, [&](const TableRef& target) {
    create_table(target, schema_of(statement.columns, context), nullptr, context);
    return 0;
  });
}

ExecutionResult execute_create_table_as(const sql::CreateTableAs& statement, ExecutorContext& context) {
  return create_unless_present(statement, context, [&](const TableRef& target) {
    BatchPtr rows = without_ids(run_query(*statement.query, context, ColumnsBy::stored_name));
    create_table(target, schema_for(*rows->schema()), rows, context);
    return rows->num_rows();
  });
}

}  // namespace quorvane
