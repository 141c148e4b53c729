#include "txn/transaction_slot.h"

#include "base/at_exit.h"
#include "data/storage_error.h"
#include "txn/transaction_manager.h"

namespace quorvane {
namespace {

Error transaction_not_found(uint64_t id) { return Error{ErrorKind::not_found, "Transaction ", id, " not found"}; }

}  // namespace

TransactionSlot::~TransactionSlot() { roll_back(); }

std::shared_ptr<OpenTransaction> TransactionSlot::current() const {
  std::lock_guard guard(mutex_);
  return open_ && open_->manager == TransactionManager::of_process() ? open_ : nullptr;
}

std::shared_ptr<OpenTransaction> TransactionSlot::exchange(std::shared_ptr<OpenTransaction> next) {
  std::lock_guard guard(mutex_);
  open_.swap(next);
  return next && next->manager == TransactionManager::of_process() ? next : nullptr;
}

std::optional<uint64_t> TransactionSlot::id() const {
  auto open = current();
  return open ? std::optional(open->id) : std::nullopt;
}

uint64_t TransactionSlot::begin(bool read_only) {
  TransactionManager& manager = *TransactionManager::of_process();
  if (!read_only) manager.end_overdue();
  auto open = manager.begin(read_only, idle_limit_);
  if (auto earlier = exchange(open)) {
    std::lock_guard lock(earlier->mutex);
    earlier->end();
  }
  return open->id;
}

void TransactionSlot::run(FunctionRef<void(Transaction*)> statement) {
  auto open = current();
  if (!open) return statement(nullptr);
  std::lock_guard lock(open->mutex);
  if (!open->transaction) throw transaction_not_found(open->id);
  if (open->is_overdue()) {
    open->end();
    throw Error{ErrorKind::other, "Transaction ", open->id, " timed out (idle > ", idle_limit_.count(), "s)"};
  }
  AtExit restart_clock([&] { open->idle_since = std::chrono::steady_clock::now(); });
  statement(open->transaction.get());
}

std::optional<uint64_t> TransactionSlot::commit(CallContext& context, std::vector<TablePtr>* written) {
  auto open = exchange(nullptr);
  if (!open) return std::nullopt;
  std::lock_guard lock(open->mutex);
  if (!open->transaction) throw CommitError(open->id, CommitOutcome::unknown, transaction_not_found(open->id));
  AtExit end([&] { open->end(); });
  if (written) *written = open->transaction->changed_tables();
  return open->transaction->commit([&] { return open->manager->all_but(open->id); }, context);
}

bool TransactionSlot::roll_back() {
  auto open = exchange(nullptr);
  if (!open) return false;
  std::lock_guard lock(open->mutex);
  open->end();
  return true;
}

}  // namespace quorvane
