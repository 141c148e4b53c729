// The ways to answer a SELECT, tried in order. A path has code of its own only where that beats the general road;
// the others merely give the stage its name. Whichever answers, the rows are the same.
#pragma once

#include <optional>
#include <string_view>

#include "query/executor/select/execution.h"

namespace quorvane {

/// Is recorded last, so that the name of a derived table or a subquery comes before it.
inline constexpr std::string_view kGeneralStage = "generic_executor";

struct SelectCall {
  const BoundSelect& query;
  Execution& execution;
};

/// Records the stage of the first path that fits, and returns its rows unless it leaves them to the general road.
std::optional<Relation> try_paths(const SelectCall&);

}  // namespace quorvane
