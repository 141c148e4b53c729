// The calls that a Flight server is working on, so that they can be cancelled when it stops.
#pragma once

#include <mutex>
#include <set>

#include "query/executor/single_call.h"

namespace quorvane::flight {

class RunningCalls {
 public:
  explicit RunningCalls(CallTarget target) : target_(std::move(target)) {}

  /// Runs the call in the served directory.
  ExecutionResult run(SingleCall&, FunctionRef<ExecutionResult(ExecutorContext&)> body);

  /// Cancels the running calls and all later ones.
  void cancel_all();

 private:
  const CallTarget target_;
  std::mutex mutex_;  // Guards what follows.
  std::set<SingleCall*> calls_;
  bool is_cancelled_ = false;
};

}  // namespace quorvane::flight
