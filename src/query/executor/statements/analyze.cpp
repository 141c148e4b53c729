// ANALYZE TABLE. It describes the table as all see it, without the changes of an open transaction.

#include <arrow/record_batch.h>
#include <arrow/type.h>

#include "query/executor/statements/report.h"
#include "query/executor/statements/statements.h"
#include "query/expressions/bound_expr.h"
#include "storage/scan/read.h"
#include "storage/scan/segment_reader.h"
#include "storage/statistics/statistics.h"

namespace quorvane {
namespace {

Report empty_report() {
  return {{"column_name"},
          {"column_type"},
          {"row_count", ColumnType::int64},
          {"null_count", ColumnType::int64},
          {"ndv", ColumnType::int64},
          {.name = "min_value", .nullable = true},
          {.name = "max_value", .nullable = true}};
}

}  // namespace

ArrowSchemaPtr analyze_table_schema() { return empty_report().finish().batch->schema(); }

ExecutionResult execute_analyze_table(const sql::AnalyzeTable& statement, ExecutorContext& context) {
  TablePtr table = context.session.resolve(statement.table).table();
  SnapshotPtr snapshot = table->snapshot();
  TableStats stats = collect_table_stats(*snapshot, context);

  Report report = empty_report();
  ArrowSchemaPtr columns = schema_of_columns(*snapshot->schema, all_columns(*snapshot->schema));
  for (const auto& field : columns->fields()) {
    const ColumnStats& column = stats.columns.at(field->name());
    report.add({field->name(), type_name(*field->type()), stats.row_count, column.null_count, column.ndv,
                column.min_value, column.max_value});
  }
  store_table_stats(*table, *snapshot, std::move(stats));
  return report.finish();
}

}  // namespace quorvane
