// A session that lives for one SQL text, as a scheduled job and a Flight call have.
//
// It starts without SQL variables, and its temporary tables end with it. A transaction that the text leaves open is
// rolled back; if that loses changes, the call fails.
#pragma once

#include <mutex>
#include <string>

#include "query/session/executor_context.h"

namespace quorvane {

/// What the names in a call's text refer to.
struct CallTarget {
  DatabasePtr root;                 // The database whose folders "db.t" names.
  TableRef table;                   // The current table, and with it the current database.
  DatabasePtr temporary = nullptr;  // If given, it holds the temporary tables, which then outlive the call.
};

class SingleCall {
 public:
  /// Runs `body` on the calling thread, which need not have been started by Python.
  ExecutionResult run(const CallTarget&, FunctionRef<ExecutionResult(ExecutorContext&)> body);

  /// Makes the call fail with "query cancelled". Any thread may do this, before or during `run`.
  void cancel();

 private:
  void set_running(CallContext*);

  std::mutex mutex_;  // Guards what follows.
  bool cancelled_ = false;
  CallContext* running_ = nullptr;
};

}  // namespace quorvane
