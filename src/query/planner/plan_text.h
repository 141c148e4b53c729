// The lines that EXPLAIN prints. They are part of the interface.
#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <vector>

#include "query/ast/statement.h"
#include "query/planner/access_plan.h"

namespace quorvane {

/// The plan for the table in a SELECT's FROM.
struct TablePlan {
  TablePtr table;
  SnapshotPtr snapshot;
  PlanInputs inputs;
  AccessPlan access;
  std::chrono::nanoseconds planning_time;
};

/// Describes a statement of any kind. Without a plan for its table, a SELECT has no figures.
std::vector<std::string> describe_plan(const sql::SqlStatement&, const std::optional<TablePlan>&);

/// Returns a text such as "0.125ms".
std::string milliseconds_text(std::chrono::nanoseconds);

}  // namespace quorvane
