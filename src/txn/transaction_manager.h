// The registry of the process's open transactions. It assigns their ids and ends those that have been idle for too
// long. A forked child starts a new manager and never touches the transactions of the old one.
#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <mutex>

#include "txn/transaction.h"

namespace quorvane {

class TransactionManager;

/// A transaction as its session and the manager share it.
struct OpenTransaction {
  TransactionManager* manager;
  uint64_t id;
  std::chrono::seconds idle_limit;

  std::mutex mutex;                          // Guards what follows, and is held while a statement runs.
  std::unique_ptr<Transaction> transaction;  // Null once it has ended.
  std::chrono::steady_clock::time_point idle_since = std::chrono::steady_clock::now();

  // These need `mutex`.
  bool is_overdue() const { return std::chrono::steady_clock::now() - idle_since > idle_limit; }
  void end();
};

class TransactionManager {
 public:
  static TransactionManager*& of_process();

  std::shared_ptr<OpenTransaction> begin(bool read_only, std::chrono::seconds idle_limit);
  void remove(uint64_t id);

  /// Rolls back every transaction that has passed its idle limit.
  void end_overdue();

  OpenTransactionIds all_but(uint64_t id);

 private:
  explicit TransactionManager(uint64_t next_id) : next_id_(next_id) {}

  std::mutex mutex_;  // Guards what follows.
  uint64_t next_id_;
  std::map<uint64_t, std::shared_ptr<OpenTransaction>> open_;
};

}  // namespace quorvane
