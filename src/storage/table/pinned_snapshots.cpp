#include "storage/table/pinned_snapshots.h"

#include <atomic>
#include <mutex>
#include <set>

#include "base/fork.h"
#include "storage/on_demand/on_demand_storage.h"

namespace quorvane {
namespace {

struct Registry {
  std::mutex mutex;  // Guards `all`, and the `pinned_` map of each of its members.
  std::set<PinnedSnapshots*> all;
  std::atomic<bool> any = false;
};

Registry& registry() {
  static Registry* registry = [] {
    after_fork([] { registry = new Registry; });
    return new Registry;
  }();
  return *registry;
}

}  // namespace

PinnedSnapshots::PinnedSnapshots() {
  std::lock_guard guard(registry().mutex);
  registry().all.insert(this);
  registry().any = true;
}

PinnedSnapshots::~PinnedSnapshots() {
  std::lock_guard guard(registry().mutex);
  registry().all.erase(this);
  registry().any = !registry().all.empty();
}

SnapshotPtr PinnedSnapshots::snapshot(const TablePtr& table) {
  {
    std::lock_guard guard(registry().mutex);
    if (auto found = pinned_.find(table); found != pinned_.end()) return found->second;
  }
  SnapshotPtr newest = table->snapshot();
  std::lock_guard guard(registry().mutex);
  return pinned_.try_emplace(table, std::move(newest)).first->second;
}

bool PinnedSnapshots::is_pinned(const TablePtr& table) const {
  std::lock_guard guard(registry().mutex);
  return pinned_.contains(table);
}

void PinnedSnapshots::forget(const TablePtr& table) {
  std::lock_guard guard(registry().mutex);
  pinned_.erase(table);
}

void PinnedSnapshots::hand_over(std::span<Table* const> tables) {
  if (!registry().any) return;
  std::lock_guard guard(registry().mutex);
  for (Table* changing : tables) {
    TablePtr table = changing->shared_from_this();
    for (PinnedSnapshots* pins : registry().all)
      if (!pins->pinned_.contains(table))
        if (SnapshotPtr before = table->state().visible()) pins->pinned_.emplace(table, std::move(before));
  }
}

}  // namespace quorvane
