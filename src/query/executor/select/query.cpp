#include "query/executor/select/query.h"

#include "query/binder/binder.h"
#include "query/executor/select/execution.h"
#include "query/executor/select/fast_paths/fast_paths.h"
#include "query/operators/collect.h"

namespace quorvane {
namespace {

/// A query that is bound to mutually consistent snapshots of its tables.
class PreparedSelect {
 public:
  PreparedSelect(ExecutorContext& context, FunctionRef<SelectPtr(const BindContext&)> bind) : context_(context) {
    do {
      query_ = {};
      BindContext bind_context{&memo_.emplace(context), &query_.slots};
      for (const sql::Cte* cte : context.with) bind_context.with = enter_with(*cte, bind_context.with, context);
      query_.select = bind(bind_context);
    } while (!context.validate_snapshots());
  }

  ArrowSchemaPtr schema() const { return output_schema(*query_.select, query_.slots); }
  BatchPtr run() { return run_bound_query(query_, query_.select->output_slots(), context_, schema()); }

  void stream(FunctionRef<void(const ArrowSchemaPtr&)> begin, Emit write) {
    const ArrowSchemaPtr fields = schema();
    const Slots slots = query_.select->output_slots();
    Execution execution(query_.slots, context_);
    execution.run_state().batches = ScanBatches::whole_segments;
    Relation rows = execution.open(*query_.select, slots);
    execution.project(rows, slots);
    Stream stream = rows.take_stream_to_hold();
    stream.schema = fields;
    begin(fields);
    drain(stream, write, context_);
  }

 private:
  ExecutorContext& context_;
  std::optional<StatementMemo> memo_;
  BoundQuery query_;
};

PreparedSelect prepare_select(const sql::SqlStatement& statement, ExecutorContext& context, ColumnsBy columns_by) {
  if (!is_query(statement)) throw Error{ErrorKind::invalid_input, "Subquery must be SELECT or set operation"};
  return {context, [&](const BindContext& bind_context) { return bind_query(statement, bind_context, columns_by); }};
}

BatchPtr run(ExecutorContext& context, FunctionRef<void(SelectBinder&)> bind) {
  auto bind_select = [&](const BindContext& bind_context) {
    SelectBinder binder(bind_context);
    bind(binder);
    return binder.finish();
  };
  BatchPtr rows;
  context.files.run_with_verified_types(context, [&] { rows = PreparedSelect(context, bind_select).run(); });
  return rows;
}

}  // namespace

BatchPtr run_query(const sql::SqlStatement& statement, ExecutorContext& context, ColumnsBy columns_by) {
  try {
    BatchPtr rows;
    context.files.run_with_verified_types(context,
                                          [&] { rows = prepare_select(statement, context, columns_by).run(); });
    return rows;
  } catch (const Error&) {
    context.record_execution_stage(kGenericStage);
    throw;
  }
}

void stream_query(const sql::SqlStatement& statement, ExecutorContext& context,
                  FunctionRef<void(const ArrowSchemaPtr&)> begin, Emit write) {
  context.files.require_exact_types();  // Rows that were sent cannot be taken back for a second attempt.
  prepare_select(statement, context, ColumnsBy::name).stream(begin, write);
}

ArrowSchemaPtr describe_query(const sql::SqlStatement& statement, ExecutorContext& context) {
  context.files.require_exact_types();
  return prepare_select(statement, context, ColumnsBy::name).schema();
}

BatchPtr run_query_on(const TableRef& table, const sql::SelectStatement& statement, ExecutorContext& context) {
  return run(context, [&](SelectBinder& binder) { binder.bind(statement, ColumnsBy::name, &table); });
}

BatchPtr matching_rows(const TableRef& table, SnapshotPtr snapshot, const sql::ExprPtr& where,
                       std::span<const sql::ExprPtr> values, ExecutorContext& context) {
  context.pin_snapshot(table, std::move(snapshot));
  return run(context, [&](SelectBinder& binder) { binder.bind_matching(table, where, values); });
}

}  // namespace quorvane
