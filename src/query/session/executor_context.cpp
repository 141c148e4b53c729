#include "query/session/executor_context.h"

#include <algorithm>
#include <cstdlib>

#include "base/numbers.h"
#include "base/strings.h"
#include "storage/table/table.h"
#include "txn/transaction.h"

namespace quorvane {
namespace {

constexpr int kOptimisticAttempts = 8;

uint64_t memory_limit_from_environment() {
  constexpr uint64_t kDefaultMebibytes = 1024;
  const char* text = std::getenv("VREL_QUERY_MEMORY_MB");
  uint64_t mebibytes = text ? parse_number<uint64_t>(trim(text)).value_or(kDefaultMebibytes) : kDefaultMebibytes;
  return mebibytes == 0 || mebibytes > UINT64_MAX >> 20 ? UINT64_MAX : mebibytes << 20;
}

}  // namespace

struct ExecutorContext::TableSnapshot {
  TableRef table;
  SnapshotPtr snapshot = nullptr;
  bool pinned = false;
};

ExecutorContext::ExecutorContext(Session& session) : session(session) {
  durability = session.durability();
  memory.limit = memory_limit_from_environment();
}

ExecutorContext::~ExecutorContext() = default;

void ExecutorContext::begin_statement() {
  now = std::chrono::time_point_cast<Instant::duration>(std::chrono::system_clock::now());
  forget_snapshots();
  files.close_all();
}

SnapshotPtr ExecutorContext::snapshot(const TableRef& table) {
  auto seen = std::ranges::find(tables_, table, &TableSnapshot::table);
  if (seen != tables_.end()) return seen->snapshot;
  TableSnapshot first{table};
  if (!transaction) {
    first.snapshot = table.database->find_snapshot(table.name);
  } else if (TablePtr found = table.database->find_table(table.name)) {
    first.pinned = transaction->has_seen(found);
    first.snapshot = transaction->snapshot(found);
  }
  return first.snapshot ? tables_.emplace_back(std::move(first)).snapshot : nullptr;
}

void ExecutorContext::pin_snapshot(const TableRef& table, SnapshotPtr snapshot) {
  std::erase_if(tables_, [&](const TableSnapshot& seen) { return seen.table == table; });
  tables_.push_back({table, std::move(snapshot), true});
}

bool ExecutorContext::has_read(const TableRef& table) const {
  return std::ranges::find(tables_, table, &TableSnapshot::table) != tables_.end();
}

void ExecutorContext::forget_snapshots() {
  tables_.clear();
  failed_validations_ = 0;
}

bool ExecutorContext::validate_in_transaction() {
  if (tables_.size() < 2) return true;
  std::vector<TablePtr> all, fresh;
  for (const TableSnapshot& seen : tables_) {
    all.push_back(seen.table.table());
    if (!seen.pinned) fresh.push_back(all.back());
  }
  if (transaction->sees_one_moment(all)) return true;
  transaction->pin_again(fresh, all, *this);
  for (TableSnapshot& seen : tables_)
    if (!std::exchange(seen.pinned, true)) seen.snapshot = transaction->snapshot(seen.table.table());
  return false;
}

bool ExecutorContext::validate_snapshots() {
  if (transaction) return validate_in_transaction();
  auto is_current = [](const TableSnapshot& seen) {
    return seen.pinned || seen.table.table()->is_current(*seen.snapshot);
  };
  if (std::ranges::count(tables_, false, &TableSnapshot::pinned) < 2 || std::ranges::all_of(tables_, is_current))
    return true;

  if (++failed_validations_ < kOptimisticAttempts) {
    std::erase_if(tables_, [](const TableSnapshot& seen) { return !seen.pinned; });
    return false;
  }
  std::vector<TablePtr> unpinned;
  for (const TableSnapshot& seen : tables_)
    if (!seen.pinned) unpinned.push_back(seen.table.table());
  std::vector<SnapshotPtr> consistent = consistent_snapshots(unpinned, *this);
  auto next = consistent.begin();
  for (TableSnapshot& seen : tables_)
    if (!std::exchange(seen.pinned, true)) seen.snapshot = *next++;
  return false;
}

void ExecutorContext::note_index_route_fallback() {
  if (stage.is_recorded)
    stage.plan_note = "plan chose index access; index route unavailable at execution; fell back to scan";
}

void ExecutorContext::record_execution_stage(std::string_view name) {
  if (stage.is_recorded && stage.text.empty()) stage.text = name;
}

}  // namespace quorvane
