// Cost-based access path selection for a SELECT on one table: a scan, a lookup by `_id`, or one of the ways to use
// secondary indexes. The planner reads the statement as it was written and no row, and it never fails.
//
// The unit of cost is the scan of one row with all its columns. EXPLAIN shows these figures, so they are part of the
// interface.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "query/ast/select.h"
#include "query/planner/plan_feedback_file.h"
#include "storage/index/index_files.h"
#include "storage/scan/estimate.h"
#include "storage/statistics/statistics_file.h"
#include "storage/table/table.h"

namespace quorvane {

/// What the table's storage knows about a scan.
struct ScanHint {
  std::optional<ZoneMapEstimate> zone_map;  // Only for a WHERE that is one BETWEEN of numbers.
  bool is_file_only = false;                // No row is held in memory alone.
};

/// Everything besides the statement that a plan depends on.
struct PlanInputs {
  IndexDefinitions indexes;
  std::shared_ptr<const TableStats> stats;  // Null without a current ANALYZE.
  ScanHint hint;
  std::optional<PlanFeedback> feedback;
};

PlanInputs collect_plan_inputs(const sql::SelectStatement&, Table&, const Snapshot&, IndexDefinitions);

struct PlanCandidate {
  std::string name;
  QueryRoute route;
  double cost = 0;
  double estimated_rows = 0;
};

struct AccessPlan {
  PlanCandidate chosen;                        // It has only a route if there was nothing to choose from.
  std::vector<PlanCandidate> candidates = {};  // The scan comes first.
  bool feedback_applied = false;
};

AccessPlan plan_table_access(const sql::SelectStatement&, const PlanInputs&);

}  // namespace quorvane
