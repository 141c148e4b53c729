#include "txn/transaction_slot.h"

#include <map>

#include "base/at_exit.h"
#include "base/parallel.h"
#include "data/storage_error.h"
#include "txn/transaction.h"

namespace quorvane {
namespace {

using Clock = std::chrono::steady_clock;

Error transaction_not_found(uint64_t id) { return Error{ErrorKind::not_found, "Transaction ", id, " not found"}; }

}  // namespace

struct TransactionSlot::Open {
  Registry* registry;
  uint64_t id;
  std::chrono::seconds idle_limit;

  std::mutex turn;                           // Guards what follows.
  std::unique_ptr<Transaction> transaction;  // Is null once it has ended.
  Clock::time_point idle_since = Clock::now();

  bool is_overdue() const { return Clock::now() - idle_since > idle_limit; }
  /// Needs the turn.
  void end();
};

/// Knows the open transactions of the process. A forked child starts a new one and never touches those of the old.
class TransactionSlot::Registry {
 public:
  static Registry*& of_process() {
    static Registry* registry = [] {
      after_fork([] { of_process() = new Registry(of_process()->next_id_); });
      return new Registry(1);
    }();
    return registry;
  }

  std::shared_ptr<Open> begin(bool read_only, std::chrono::seconds idle_limit) {
    auto open = std::make_shared<Open>();
    std::lock_guard turn(open->turn);
    std::unique_lock guard(mutex_);
    open->registry = this;
    open->id = next_id_++;
    open->idle_limit = idle_limit;
    open_.emplace(open->id, open);
    guard.unlock();
    open->transaction = std::make_unique<Transaction>(open->id, read_only);
    return open;
  }

  void remove(uint64_t id) {
    std::lock_guard guard(mutex_);
    open_.erase(id);
  }

  void end_overdue() {
    std::unique_lock guard(mutex_);
    auto all = open_;
    guard.unlock();
    for (const auto& [id, open] : all)
      if (std::unique_lock turn(open->turn, std::try_to_lock); turn && open->is_overdue()) open->end();
  }

  OpenTransactionIds all_but(uint64_t id) {
    std::lock_guard guard(mutex_);
    for (const auto& [other, open] : open_)
      if (other != id) return {other, next_id_};
    return {next_id_, next_id_};
  }

 private:
  explicit Registry(uint64_t next_id) : next_id_(next_id) {}

  std::mutex mutex_;
  uint64_t next_id_;
  std::map<uint64_t, std::shared_ptr<Open>> open_;
};

void TransactionSlot::Open::end() {
  transaction.reset();
  registry->remove(id);
}

TransactionSlot::~TransactionSlot() { roll_back(); }

std::shared_ptr<TransactionSlot::Open> TransactionSlot::current() const {
  std::lock_guard guard(mutex_);
  return open_ && open_->registry == Registry::of_process() ? open_ : nullptr;
}

std::shared_ptr<TransactionSlot::Open> TransactionSlot::exchange(std::shared_ptr<Open> next) {
  std::lock_guard guard(mutex_);
  open_.swap(next);
  return next && next->registry == Registry::of_process() ? next : nullptr;
}

std::optional<uint64_t> TransactionSlot::id() const {
  auto open = current();
  return open ? std::optional(open->id) : std::nullopt;
}

uint64_t TransactionSlot::begin(bool read_only) {
  Registry& registry = *Registry::of_process();
  if (!read_only) registry.end_overdue();
  auto open = registry.begin(read_only, idle_limit_);
  if (auto earlier = exchange(open)) {
    std::lock_guard turn(earlier->turn);
    earlier->end();
  }
  return open->id;
}

void TransactionSlot::run(FunctionRef<void(Transaction*)> statement) {
  auto open = current();
  if (!open) return statement(nullptr);
  std::lock_guard turn(open->turn);
  if (!open->transaction) throw transaction_not_found(open->id);
  if (open->is_overdue()) {
    open->end();
    throw Error{ErrorKind::other, "Transaction ", open->id, " timed out (idle > ", idle_limit_.count(), "s)"};
  }
  AtExit restart_clock([&] { open->idle_since = Clock::now(); });
  statement(open->transaction.get());
}

std::optional<uint64_t> TransactionSlot::commit(CallContext& context) {
  auto open = exchange(nullptr);
  if (!open) return std::nullopt;
  std::lock_guard turn(open->turn);
  if (!open->transaction) throw CommitError(open->id, CommitOutcome::unknown, transaction_not_found(open->id));
  AtExit end([&] { open->end(); });
  return open->transaction->commit([&] { return open->registry->all_but(open->id); }, context);
}

bool TransactionSlot::roll_back() {
  auto open = exchange(nullptr);
  if (!open) return false;
  std::lock_guard turn(open->turn);
  open->end();
  return true;
}

}  // namespace quorvane
