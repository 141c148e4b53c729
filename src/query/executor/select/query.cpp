#include "query/executor/select/query.h"

#include "base/at_exit.h"
#include "query/binder/binder.h"
#include "query/executor/dispatch.h"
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
      BindContext bind_context{&memo_.emplace(context, execute_statement), &query_.slots};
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

auto binding(const sql::SqlStatement& statement, ColumnsBy columns_by) {
  if (!gives_rows(statement)) throw Error{ErrorKind::invalid_input, "Subquery must be SELECT or set operation"};
  return [&statement, columns_by](const BindContext& context) { return bind_query(statement, context, columns_by); };
}

/// Runs the query, and once more without speculation if that may have caused its error.
BatchPtr bind_and_run(ExecutorContext& context, FunctionRef<SelectPtr(const BindContext&)> bind) {
  const Speculation outer = std::exchange(context.speculation, Speculation::allowed);
  AtExit restore([&] { context.speculation = outer; });
  auto attempt = [&] {
    BatchPtr rows;
    context.files.run_with_verified_types(context, [&] { rows = PreparedSelect(context, bind).run(); });
    return rows;
  };
  try {
    return attempt();
  } catch (const Error& error) {
    const bool is_about_a_row = error.kind() != ErrorKind::interrupted && error.kind() != ErrorKind::out_of_memory;
    if (context.speculation != Speculation::used || !is_about_a_row) throw;
  }
  context.speculation = Speculation::forbidden;
  return attempt();
}

BatchPtr run(ExecutorContext& context, FunctionRef<void(SelectBinder&)> bind) {
  auto bind_select = [&](const BindContext& bind_context) {
    SelectBinder binder(bind_context);
    bind(binder);
    return binder.finish();
  };
  return bind_and_run(context, bind_select);
}

}  // namespace

BatchPtr run_query(const sql::SqlStatement& statement, ExecutorContext& context, ColumnsBy columns_by) {
  try {
    return bind_and_run(context, binding(statement, columns_by));
  } catch (const Error&) {
    context.record_execution_stage(kGenericStage);
    throw;
  }
}

void stream_query(const sql::SqlStatement& statement, ExecutorContext& context,
                  FunctionRef<void(const ArrowSchemaPtr&)> begin, Emit write) {
  // Rows that have been written can't be taken back, so there is no second run.
  context.files.require_exact_types();
  const Speculation outer = std::exchange(context.speculation, Speculation::forbidden);
  AtExit restore([&] { context.speculation = outer; });
  PreparedSelect(context, binding(statement, ColumnsBy::name)).stream(begin, write);
}

ArrowSchemaPtr describe_query(const sql::SqlStatement& statement, ExecutorContext& context) {
  context.files.require_exact_types();
  return PreparedSelect(context, binding(statement, ColumnsBy::name)).schema();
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
