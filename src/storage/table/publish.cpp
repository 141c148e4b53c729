#include "storage/table/publish.h"

#include "base/at_exit.h"
#include "storage/on_demand/on_demand_storage.h"
#include "storage/table/pinned_snapshots.h"

namespace quorvane {

void publish_atomically(std::span<Table* const> tables, FunctionRef<void()> record) {
  for (Table* table : tables) table->state().state_mutex().lock();
  AtExit unlock([&] {
    for (Table* table : tables) table->state().state_mutex().unlock();
  });
  PinnedSnapshots::hand_over(tables);
  record();
  for (Table* table : tables) table->state().finish_publishing();
}

}  // namespace quorvane
