#include "storage/table/pinned_snapshots.h"

#include <algorithm>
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

SnapshotPtr PinnedSnapshots::snapshot(const TablePtr& table) { return pin(table).snapshot; }

PinnedSnapshots::Pin PinnedSnapshots::pin(const TablePtr& table) {
  {
    std::lock_guard guard(registry().mutex);
    if (auto found = pinned_.find(table); found != pinned_.end()) return found->second;
  }
  const uint64_t now = next_logical_time();
  auto state_guard = table->state().lock_state(Refresh::table_file);
  Pin newest{table->state().visible(), table->state().last_foreign_change(), now};
  std::lock_guard guard(registry().mutex);
  return pinned_.try_emplace(table, std::move(newest)).first->second;
}

bool PinnedSnapshots::show_one_moment(std::span<const TablePtr> tables) {
  std::vector<Pin> pins;
  for (const TablePtr& table : tables) pins.push_back(pin(table));
  for (size_t i = 0; i < pins.size(); ++i) {
    auto may_be_ahead = [&](const Pin& other) {
      return &other != &pins[i] && other.last_foreign_change > pins[i].current_at;
    };
    if (std::ranges::none_of(pins, may_be_ahead)) continue;
    const uint64_t now = next_logical_time();
    if (tables[i]->state().find_last_foreign_change() != pins[i].last_foreign_change) return false;
    std::lock_guard guard(registry().mutex);
    pinned_.at(tables[i]).current_at = now;
  }
  return true;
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
        if (SnapshotPtr before = table->state().visible())
          pins->pinned_.emplace(table, Pin{std::move(before), table->state().last_foreign_change()});
  }
}

}  // namespace quorvane
