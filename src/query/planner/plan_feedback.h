// Plan feedback: EXPLAIN ANALYZE records how a statement really ran, and later plans of the same statement correct
// their costs by it. Feedback is advisory, so nothing here fails: a file that can't be read counts as absent, and one
// that can't be written is not written. Any thread may call these functions.
//
// A table's feedback is read once while the table is open. Tables in memory keep it there.
#pragma once

#include <optional>

#include "query/ast/select.h"
#include "query/planner/plan_feedback_file.h"
#include "storage/table/table.h"

namespace quorvane {

/// Returns what has been recorded for exactly this statement, if anything.
std::optional<PlanFeedback> load_plan_feedback(Table&, const sql::SelectStatement&);

/// One execution of a statement.
struct PlanObservation {
  QueryRoute route;
  double estimated_rows, actual_rows;
  Measurements PlanFeedback::*path_group;  // The kind of path that answered.
  double estimated_cost, microseconds;
};

/// Adds the observation to the statement's means, and writes the table's file.
void record_plan_feedback(Table&, const sql::SelectStatement&, const PlanObservation&);

/// Discards the table's feedback, in memory and on disk.
void forget_planner_state(Table&);

}  // namespace quorvane
