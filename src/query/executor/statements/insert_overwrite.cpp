// INSERT OVERWRITE: the rows of a query take the place of a table's, or of one partition's, in one step.

#include <arrow/record_batch.h>

#include "data/coerce.h"
#include "query/executor/statements/alter_table.h"
#include "query/executor/statements/change_rows.h"
#include "query/executor/statements/create_table.h"
#include "query/executor/statements/insert_columns.h"
#include "query/executor/statements/statements.h"
#include "storage/constraints/foreign_keys.h"
#include "storage/table/table_writer.h"
#include "txn/transaction.h"

namespace quorvane {
namespace {

using Partition = decltype(sql::InsertOverwrite::partition);

/// A result this wide adds the columns that the table lacks. A narrower one is refused for them.
constexpr int kFewestColumnsThatGrowTable = 64;

TableSchema new_table_schema(const arrow::RecordBatch& source, const Partition& partition) {
  TableSchema schema = schema_for(*source.schema());
  for (const auto& [name, value] : partition) {
    ColumnType type = value.is_integer()                   ? ColumnType::int64
                      : value.is_float()                   ? ColumnType::float64
                      : value.kind() == ValueKind::boolean ? ColumnType::boolean
                                                           : ColumnType::string;
    schema.add_column({name, type});
  }
  return schema;
}

/// Matches the query's columns by name and adds those of the partition. Without rows, nothing has to match.
BatchPtr rows_by_name(const arrow::RecordBatch& source, const Partition& partition, const TableSchema& schema) {
  if (source.num_rows() == 0) return nullptr;
  std::vector<std::string> names = source.schema()->field_names();
  for (const auto& [name, value] : partition) names.push_back(name);
  TargetColumns targets = target_columns(names, schema);
  std::vector<ArrayPtr> arrays = source.columns();
  for (const auto& [name, value] : partition)
    arrays.push_back(coerce_repeated(value, source.num_rows(), *targets[arrays.size()]));
  return rows_of_arrays(std::move(arrays), source.num_rows(), targets);
}

/// Returns the condition that holds for the rows with the values which the partition's columns are given.
sql::ExprPtr condition_of(const Partition& partition, const TableSchema& schema) {
  std::vector<sql::Operation> tests;
  for (const auto& [name, value] : partition) {
    sql::Name column{"", name};
    sql::ExprPtr literal = sql::make_expr(sql::Literal{coerce(value, *target_columns({{name}}, schema).front())});
    sql::BinaryOp equals{sql::make_expr(sql::Column{column}), {{sql::BinaryOperator::Eq, literal}}};
    tests.push_back(
        {sql::BinaryOperator::And, value.is_null() ? sql::make_expr(sql::IsNull{column}) : sql::make_expr(equals)});
  }
  if (tests.size() <= 1) return tests.empty() ? nullptr : tests.front().operand;
  return sql::make_expr(sql::BinaryOp{tests.front().operand, {tests.begin() + 1, tests.end()}});
}

ExecutionResult replace_all(const TablePtr& table, const arrow::RecordBatch& source, ExecutorContext& context) {
  TableWriter writer(table, context);
  SnapshotPtr before = writer.now();
  writer.truncate();
  writer.apply({.inserts = rows_by_name(source, {}, *writer.schema())});
  if (!references_to(*table).empty()) check_replacement(*table, *before, writer.now(), context);
  writer.publish();
  context.written_tables.push_back(table);
  return ExecutionResult::count(source.num_rows());
}

/// Returns the partition with each parameter that fills a text column as the text that was sent.
Partition with_text_parameters(const sql::InsertOverwrite& statement, const TableSchema& schema) {
  Partition partition = statement.partition;
  for (const auto& [position, text] : statement.spellings) {
    auto& [name, value] = partition[position];
    const std::optional<size_t> column = schema.column_index_by_name(name);
    if (column && is_text(schema.columns[*column].type)) value = Value::string(text);
  }
  return partition;
}

ExecutionResult overwrite(const TableRef& target, const arrow::RecordBatch& source,
                          const sql::InsertOverwrite& statement, ExecutorContext& context) {
  TablePtr table = target.database->find_table(target.name);
  const Partition partition = table ? with_text_parameters(statement, *table->schema()) : statement.partition;
  if (!table) {
    TableSchema schema = new_table_schema(source, partition);
    create_table(target, schema, rows_by_name(source, partition, schema), context);
    return ExecutionResult::count(source.num_rows());
  }
  if (source.num_rows() > 0 && source.num_columns() >= kFewestColumnsThatGrowTable)
    add_missing_columns(target, new_table_schema(source, partition), context);
  if (partition.empty() && !context.transaction) return replace_all(table, source, context);
  auto plan = [&](const SnapshotPtr& now) {
    return PlannedChange{{.inserts = rows_by_name(source, partition, *now->schema),
                          .deletes = matching_ids(target, now, condition_of(partition, *now->schema), context)},
                         static_cast<uint64_t>(source.num_rows())};
  };
  return change_rows(target, plan, context);
}

}  // namespace

ExecutionResult execute_insert_overwrite(const sql::InsertOverwrite& statement, ExecutorContext& context) {
  TableRef target = context.session.resolve(statement.table);
  auto use = [&](const BatchPtr& result) { return overwrite(target, *without_ids(result), statement, context); };
  return with_query_result(target, *statement.query, ColumnsBy::stored_name, use, context);
}

}  // namespace quorvane
