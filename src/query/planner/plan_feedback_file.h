// The file "{table file}.plan_feedback", in which EXPLAIN ANALYZE leaves what it measured. Numbers are little-endian; a
// text or a list is a u64 count and its elements.
//
//   u32 3, text host signature
//   list of entries:  u64 fingerprint of the statement,
//                     u32 route; then for 0 text column and u32 lookup type, for 1 i64 id, else nothing
//                     four times (f64 mean estimate, f64 mean measurement, u64 samples):
//                       the rows of the result, then cost and microseconds of scans, of index reads, of parallel scans
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "query/planner/query_route.h"

namespace quorvane {

/// The running means of an estimate and of what was measured in its place.
struct Measurements {
  double estimated = 0;
  double actual = 0;
  uint64_t samples = 0;
};

/// What has been measured for one statement.
struct PlanFeedback {
  QueryRoute route;  // The route of the latest recording.
  Measurements rows = {};
  // Estimated cost against microseconds, by the kind of path that answered.
  Measurements scan = {}, index = {}, parallel = {};
};

struct PlanFeedbackFile {
  std::string host;  // Times mean nothing on another kind of machine.
  std::map<uint64_t, PlanFeedback> entries;
};

std::string serialize_plan_feedback(const PlanFeedbackFile&);

/// Returns nothing for damaged bytes and for another version.
std::optional<PlanFeedbackFile> parse_plan_feedback(std::string_view);

}  // namespace quorvane
