// Runs one step of a join plan on two relations.
#pragma once

#include "query/executor/select/execution.h"
#include "query/planner/join_steps.h"

namespace quorvane {

struct ProbeSide {
  bool is_right = false;
  double estimated_rows = 0;
};

/// Replaces `left` by the joined rows, with the columns that the `later` slots need. Returns whether the keys of the
/// build side were unique.
bool join_relations(Relation& left, Relation right, const JoinStep&, ProbeSide, const Slots& later, Execution&);

/// Counts the rows of a join that has nothing but keys.
int64_t count_joined_rows(Relation left, Relation right, const JoinStep&, ProbeSide, Execution&);

}  // namespace quorvane
