// Holds a session's open transaction. Any thread may use it; the statements of one transaction run one at a time.
//
// A transaction that has been idle for too long ends at its next statement, or when a writing one begins anywhere in
// the process. The slot goes on refusing statements until COMMIT, ROLLBACK or BEGIN, so that none of those that were
// meant for the transaction runs without it. In a forked child the slot is empty.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "base/call_context.h"
#include "base/function_ref.h"

namespace quorvane {

class Table;
class Transaction;
struct OpenTransaction;

class TransactionSlot {
 public:
  explicit TransactionSlot(std::chrono::seconds idle_limit = std::chrono::seconds(30)) : idle_limit_(idle_limit) {}
  /// Rolls back.
  ~TransactionSlot();

  /// Returns the id of the transaction, if there is one.
  std::optional<uint64_t> id() const;

  /// Rolls back the transaction that is open, begins one, and returns its id.
  uint64_t begin(bool read_only);

  /// Runs a statement with the transaction, or with null if there is none. Its idle time counts from the end.
  void run(FunctionRef<void(Transaction*)> statement);

  /// Ends the transaction, also if that fails with a CommitError. Returns nothing if there is none. `written`, if
  /// given, receives the tables that it changes.
  std::optional<uint64_t> commit(CallContext&, std::vector<std::shared_ptr<Table>>* written = nullptr);

  /// Ends the transaction and tells whether there was one.
  bool roll_back();

 private:
  std::shared_ptr<OpenTransaction> current() const;
  std::shared_ptr<OpenTransaction> exchange(std::shared_ptr<OpenTransaction>);

  const std::chrono::seconds idle_limit_;
  mutable std::mutex mutex_;  // Guards `open_`.
  std::shared_ptr<OpenTransaction> open_;
};

}  // namespace quorvane
