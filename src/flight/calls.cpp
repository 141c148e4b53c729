#include "flight/calls.h"

#include "base/at_exit.h"

namespace quorvane::flight {

ExecutionResult RunningCalls::run(SingleCall& call, FunctionRef<ExecutionResult(ExecutorContext&)> body) {
  {
    std::lock_guard lock(mutex_);
    calls_.insert(&call);
    if (is_cancelled_) call.cancel();
  }
  AtExit remove([&] {
    std::lock_guard lock(mutex_);
    calls_.erase(&call);
  });
  return call.run(target_, body);
}

void RunningCalls::cancel_all() {
  std::lock_guard lock(mutex_);
  is_cancelled_ = true;
  for (SingleCall* call : calls_) call->cancel();
}

}  // namespace quorvane::flight
