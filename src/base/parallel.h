// Parallel loops on the one thread pool of the process, for morsel-driven execution.
//
// The calling thread works on its own loop, and idle threads of the pool join it; each takes the next task from a
// shared counter. Tasks start in input order. If some fail, the error of the first in input order is thrown, after all
// that were started have ended; "query cancelled" wins over it. A thread that waits for its loop runs no other tasks
// meanwhile, so loops may nest and may run under a lock.
//
// The pool starts with the first parallel loop and is never stopped. A forked child starts its own.
#pragma once

#include <optional>
#include <vector>

#include "base/call_context.h"
#include "base/function_ref.h"

namespace quorvane {

/// Calls task(0) … task(tasks - 1), and checks the cancel flag before each.
void parallel_for(CallContext&, size_t tasks, FunctionRef<void(size_t)> task);

/// Does the same for tasks that touch `rows` rows in all. A few rows are done sooner than the pool wakes up, so
/// they stay on the calling thread.
inline void parallel_for_rows(CallContext& context, uint64_t rows, size_t tasks, FunctionRef<void(size_t)> task) {
  constexpr uint64_t kFewRows = 8192;
  if (rows > kFewRows) return parallel_for(context, tasks, task);
  for (size_t i = 0; i < tasks; ++i) task(i);
}

/// Returns the results of task(0) … task(tasks - 1) in that order.
template <class F>
auto map_ordered(CallContext& context, size_t tasks, F&& task) {
  using Result = decltype(task(size_t{}));
  std::vector<std::optional<Result>> slots(tasks);
  parallel_for(context, tasks, [&](size_t i) { slots[i].emplace(task(i)); });
  std::vector<Result> results;
  results.reserve(tasks);
  for (auto& slot : slots) results.push_back(std::move(*slot));
  return results;
}

/// Returns how many threads can work on one loop. It sizes scratch memory; it never decides how work is cut, since
/// results must not depend on the machine.
size_t worker_count();

/// Returns a number below worker_count() that no other thread working for the same call has.
size_t current_worker();

/// Lets at most `workers` threads work on a loop, or all for 0. Tests use it.
void limit_workers(size_t workers);

}  // namespace quorvane
