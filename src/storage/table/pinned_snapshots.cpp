#include "storage/table/pinned_snapshots.h"

#include <atomic>
#include <mutex>
#include <set>

#include "base/parallel.h"
#include "storage/on_demand/on_demand_storage.h"

namespace quorvane {
namespace {

struct Keepers {
  std::mutex mutex;  // Guards the set and what each of them keeps.
  std::set<PinnedSnapshots*> all;
  std::atomic<bool> any = false;
};

Keepers& keepers() {
  static Keepers* keepers = [] {
    after_fork([] { keepers = new Keepers; });
    return new Keepers;
  }();
  return *keepers;
}

}  // namespace

PinnedSnapshots::PinnedSnapshots() {
  std::lock_guard guard(keepers().mutex);
  keepers().all.insert(this);
  keepers().any = true;
}

PinnedSnapshots::~PinnedSnapshots() {
  std::lock_guard guard(keepers().mutex);
  keepers().all.erase(this);
  keepers().any = !keepers().all.empty();
}

SnapshotPtr PinnedSnapshots::snapshot(const TablePtr& table) {
  {
    std::lock_guard guard(keepers().mutex);
    if (auto found = kept_.find(table); found != kept_.end()) return found->second;
  }
  SnapshotPtr newest = table->snapshot();
  std::lock_guard guard(keepers().mutex);
  return kept_.try_emplace(table, std::move(newest)).first->second;
}

bool PinnedSnapshots::keeps(const TablePtr& table) const {
  std::lock_guard guard(keepers().mutex);
  return kept_.contains(table);
}

void PinnedSnapshots::forget(const TablePtr& table) {
  std::lock_guard guard(keepers().mutex);
  kept_.erase(table);
}

void PinnedSnapshots::hand_over(std::span<Table* const> tables) {
  if (!keepers().any) return;
  std::lock_guard guard(keepers().mutex);
  for (Table* changing : tables) {
    TablePtr table = changing->shared_from_this();
    for (PinnedSnapshots* keeper : keepers().all)
      if (!keeper->kept_.contains(table))
        if (SnapshotPtr before = table->state().visible()) keeper->kept_.emplace(table, std::move(before));
  }
}

}  // namespace quorvane
