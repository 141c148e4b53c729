// EXPLAIN describes a statement from its syntax tree, without binding or running it. EXPLAIN ANALYZE also runs it,
// reports how that went, and records it as feedback for later plans.
#include <arrow/record_batch.h>

#include <algorithm>

#include "base/at_exit.h"
#include "base/error.h"
#include "query/ast/walk.h"
#include "query/executor/dispatch.h"
#include "query/executor/select/fast_paths/index_read.h"
#include "query/executor/statements/report.h"
#include "query/executor/statements/statements.h"
#include "query/executor/statements/views.h"
#include "query/planner/plan_feedback.h"
#include "query/planner/plan_text.h"
#include "storage/index/index_manager.h"

namespace quorvane {
namespace {

using Clock = std::chrono::steady_clock;

const sql::NamedTable* table_in_from(const sql::SelectStatement& select) {
  return select.from ? select.from->as<sql::NamedTable>() : nullptr;
}

/// Shows the views of a SELECT as the derived tables that they are, if they can be read.
sql::SqlStatement with_views_shown(const sql::SqlStatement& statement, const Session& session) try {
  auto* select = statement.as<sql::SelectStatement>();
  if (!select) return statement;
  return with_views_copied_in(*select, session);
} catch (const Error&) {
  return statement;
}

/// Plans the access to the table in FROM, or else to the current one. Returns nothing if the table can't be opened.
std::optional<TablePlan> plan_table(const sql::SelectStatement& select, ExecutorContext& context) try {
  const sql::NamedTable* from = table_in_from(select);
  const std::optional<TableRef> name = from ? context.session.resolve(from->table) : context.session.current_table();
  SnapshotPtr snapshot = name ? context.snapshot(*name) : nullptr;
  if (!snapshot) return std::nullopt;
  TablePtr table = name->table();
  const auto start = Clock::now();
  PlanInputs inputs =
      collect_plan_inputs(select, *table, *snapshot, IndexManager(*table).readable_definitions(*snapshot->schema));
  AccessPlan access = plan_table_access(select, inputs);
  return TablePlan{std::move(table), std::move(snapshot), std::move(inputs), std::move(access), Clock::now() - start};
} catch (const Error&) {
  return std::nullopt;
}

/// Loads the indexes that a planned lookup may ask. That happens once in a process and can take longer than many scans,
/// so as part of the measured time it would turn later plans against the index for good.
void load_indexes(const TablePlan& plan, const sql::SelectStatement& select, CallContext& context) {
  if (plan.access.chosen.route.kind != QueryRoute::Kind::index_lookup) return;
  std::vector<std::string> tested;
  sql::collect_expr_columns(*select.where_clause, tested);
  for (const IndexDefinition& index : plan.inputs.indexes)
    if (!index.has_legacy_keys && std::ranges::count(tested, index.columns.front()))
      IndexManager(*plan.table).entries(index, plan.snapshot, context);
}

struct MeasuredRun {
  ExecutionStage stage;
  int64_t rows;
  std::chrono::nanoseconds time;
};

MeasuredRun measure(const sql::SqlStatement& statement, ExecutorContext& context) {
  const ExecutionStage outer = std::exchange(context.stage, {.is_recorded = true});
  AtExit restore([&] { context.stage = outer; });
  const auto start = Clock::now();
  const ExecutionResult result = execute_statement(statement, context);
  const auto time = Clock::now() - start;
  return {context.stage, result_to_record_batch(result)->num_rows(), time};
}

Measurements PlanFeedback::*path_group(std::string_view stage) {
  if (stage == kIndexReadStage) return &PlanFeedback::index;
  const bool is_parallel = stage.starts_with("batched_scan_pipeline") && stage.find(", parallel=") != stage.npos;
  return is_parallel ? &PlanFeedback::parallel : &PlanFeedback::scan;
}

PlanObservation observation_of(const AccessPlan& plan, const MeasuredRun& run) {
  const auto group = path_group(run.stage.text);
  // If another kind of path has answered than was planned, its time belongs to the candidate of that kind.
  auto is_what_ran = [&](const PlanCandidate& candidate) {
    return candidate.route.is_lookup() == (group == &PlanFeedback::index);
  };
  const auto other = std::ranges::find_if(plan.candidates, is_what_ran);
  const PlanCandidate& ran = is_what_ran(plan.chosen) || other == plan.candidates.end() ? plan.chosen : *other;
  return {.route = plan.chosen.route,
          .estimated_rows = plan.chosen.estimated_rows,
          .actual_rows = static_cast<double>(run.rows),
          .path_group = group,
          .estimated_cost = ran.cost,
          .microseconds = static_cast<double>(run.time / std::chrono::microseconds(1))};
}

void describe_run(const MeasuredRun& run, std::vector<std::string>& lines) {
  lines.push_back("  Execution Time: " + milliseconds_text(run.time));
  lines.push_back("  Actual Time: " + milliseconds_text(run.time));
  lines.push_back("  Actual Path: " + run.stage.text);
  if (!run.stage.plan_note.empty()) lines.push_back(concat("  Plan Divergence: ", run.stage.plan_note));
  lines.push_back(concat("  Actual Rows: ", run.rows));
}

}  // namespace

ExecutionResult execute_explain(const sql::Explain& explain, ExecutorContext& context) {
  const sql::SqlStatement shown = with_views_shown(*explain.stmt, context.session);
  auto* select = shown.as<sql::SelectStatement>();
  const std::optional<TablePlan> plan = select ? plan_table(*select, context) : std::nullopt;
  std::vector<std::string> lines = describe_plan(shown, plan && table_in_from(*select) ? plan : std::nullopt);
  if (explain.analyze) {
    if (plan && table_in_from(*select)) load_indexes(*plan, *select, context);
    const MeasuredRun run = measure(*explain.stmt, context);
    describe_run(run, lines);
    if (plan) {
      record_plan_feedback(*plan->table, *select, observation_of(plan->access, run));
      lines.push_back("  Feedback Recorded: yes");
    }
  }
  Report report{{"plan"}};
  report.add({join(lines, "\n")});
  return report.finish();
}

}  // namespace quorvane
