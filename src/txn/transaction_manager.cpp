#include "txn/transaction_manager.h"

#include "base/fork.h"

namespace quorvane {

void OpenTransaction::end() {
  transaction.reset();
  manager->remove(id);
}

TransactionManager*& TransactionManager::of_process() {
  static TransactionManager* manager = [] {
    after_fork([] { of_process() = new TransactionManager(of_process()->next_id_); });
    return new TransactionManager(1);
  }();
  return manager;
}

std::shared_ptr<OpenTransaction> TransactionManager::begin(bool read_only, std::chrono::seconds idle_limit) {
  auto open = std::make_shared<OpenTransaction>();
  std::lock_guard lock(open->mutex);
  std::unique_lock guard(mutex_);
  open->manager = this;
  open->id = next_id_++;
  open->idle_limit = idle_limit;
  open_.emplace(open->id, open);
  guard.unlock();
  open->transaction = std::make_unique<Transaction>(open->id, read_only);
  return open;
}

void TransactionManager::remove(uint64_t id) {
  std::lock_guard guard(mutex_);
  open_.erase(id);
}

void TransactionManager::end_overdue() {
  std::unique_lock guard(mutex_);
  auto all = open_;
  guard.unlock();
  for (const auto& [id, open] : all)
    if (std::unique_lock lock(open->mutex, std::try_to_lock); lock && open->is_overdue()) open->end();
}

OpenTransactionIds TransactionManager::all_but(uint64_t id) {
  std::lock_guard guard(mutex_);
  for (const auto& [other, open] : open_)
    if (other != id) return {other, next_id_};
  return {next_id_, next_id_};
}

}  // namespace quorvane
