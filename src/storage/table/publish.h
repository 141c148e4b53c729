// The step that makes a change visible to the readers of this process.
#pragma once

#include <span>

#include "base/function_ref.h"
#include "storage/table/table.h"

namespace quorvane {

/// Runs `record`, which tells each table what it has become, and advances their epochs. No reader sees some of the
/// tables changed and others not, and open transactions keep their old snapshots. The caller holds the write locks
/// and passes the tables in lock order.
void publish_atomically(std::span<Table* const>, FunctionRef<void()> record);

}  // namespace quorvane
