// The path of a SELECT whose plan chooses an index. The index only proposes rows: the scan starts from them and tests
// what the lookups have not decided, and all later steps are those of the generic pipeline.
#pragma once

#include "query/executor/select/fast_paths/fast_paths.h"

namespace quorvane {

inline constexpr std::string_view kIndexReadStage = "index_accelerated_read";

bool follows_access_plan(const SelectCall&);

/// Declines if the plan chooses a scan, and with a plan note if the index turns out not to pay.
std::optional<Relation> index_accelerated_read(const SelectCall&);

}  // namespace quorvane
