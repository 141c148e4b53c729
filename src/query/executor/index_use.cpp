#include "query/executor/index_use.h"

#include "query/operators/work_sizes.h"
#include "storage/index/index_manager.h"

namespace quorvane {

IndexDefinitions indexes_worth_asking(const TableRef& name, const Snapshot& snapshot, const Filter& filter) {
  if (filter.passes_every_row() || snapshot.live_rows <= 16 * work_sizes().unplanned_rows) return {};
  const TablePtr table = name.table();
  IndexDefinitions indexes = IndexManager(*table).readable_definitions(*snapshot.schema);
  std::erase_if(indexes, [](const IndexDefinition& index) { return index.has_legacy_keys; });
  return indexes;
}

}  // namespace quorvane
