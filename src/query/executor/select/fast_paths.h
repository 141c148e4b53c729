// The fast paths for a SELECT, tried in order. A path has code of its own only where that beats the generic pipeline;
// the others merely name the execution stage. The result is the same whichever path produces it.
#pragma once

#include <optional>
#include <string_view>

#include "query/executor/select/execution.h"

namespace quorvane {

/// This stage is recorded last, so that the stage of a derived table or a subquery takes precedence.
inline constexpr std::string_view kGenericStage = "generic_executor";

struct SelectCall {
  const BoundSelect& query;
  Execution& execution;
};

/// Records the stage of the first path that applies, and returns its rows unless it leaves them to the generic
/// pipeline.
std::optional<Relation> try_fast_paths(const SelectCall&);

}  // namespace quorvane
