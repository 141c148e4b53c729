#include "base/parallel.h"

#include <pthread.h>
#include <tbb/global_control.h>
#include <tbb/info.h>
#include <tbb/task_arena.h>
#include <tbb/task_group.h>

#include <algorithm>
#include <exception>
#include <mutex>

namespace quorvane {
namespace {

enum class Pool {
  stopped,
  running,
  lost,  // The process was forked while the pool could not be stopped; its threads are gone.
};

std::atomic<Pool> pool = Pool::stopped;
std::atomic<size_t> worker_limit = 0;

struct ForkHandlers {
  std::mutex mutex;
  std::vector<std::function<void()>> in_child;
};

/// Stops the pool, so that parent and child each start their own with their next loop. That fails
/// while other threads use it, and the child then works alone.
void stop_pool() {
  Pool running = Pool::running;
  if (!pool.compare_exchange_strong(running, Pool::stopped)) return;
  tbb::task_scheduler_handle handle{tbb::attach{}};
  if (!tbb::finalize(handle, std::nothrow)) pool = Pool::running;
}

ForkHandlers& fork_handlers() {
  static ForkHandlers& handlers = []() -> ForkHandlers& {
    pthread_atfork(
        [] {
          stop_pool();
          fork_handlers().mutex.lock();
        },
        [] { fork_handlers().mutex.unlock(); },
        [] {
          if (pool == Pool::running) pool = Pool::lost;
          fork_handlers().mutex.unlock();
          for (const auto& handler : fork_handlers().in_child) handler();
        });
    return *new ForkHandlers;
  }();
  return handlers;
}

/// Hands out the tasks of one loop in order and remembers the first failure.
class Loop {
 public:
  Loop(CallContext& context, size_t tasks, FunctionRef<void(size_t)> task)
      : context_(context), task_(task), end_(tasks) {}

  void run_worker() noexcept {
    for (size_t i = next_++; i < end_; i = next_++) {
      try {
        context_.check_cancelled();
        task_(i);
      } catch (...) {
        std::lock_guard lock(mutex_);
        if (i >= end_) return;
        end_ = i;
        failure_ = std::current_exception();
      }
    }
  }

  void throw_failure() {
    if (!failure_) return;
    context_.check_cancelled();
    std::rethrow_exception(failure_);
  }

 private:
  CallContext& context_;
  FunctionRef<void(size_t)> task_;
  std::atomic<size_t> next_ = 0;
  std::atomic<size_t> end_;
  std::mutex mutex_;
  std::exception_ptr failure_;
};

}  // namespace

void parallel_for(CallContext& context, size_t tasks, FunctionRef<void(size_t)> task) {
  Loop loop(context, tasks, task);
  size_t limit = worker_limit;
  size_t lanes = tasks <= 1 || pool == Pool::lost ? 1 : std::min({tasks, worker_count(), limit ? limit : tasks});
  if (lanes == 1) {
    loop.run_worker();
  } else {
    fork_handlers();
    pool = Pool::running;
    tbb::this_task_arena::isolate([&] {
      tbb::task_group group;
      for (size_t lane = 1; lane < lanes; ++lane) group.run([&] { loop.run_worker(); });
      group.run_and_wait([&] { loop.run_worker(); });
    });
  }
  loop.throw_failure();
}

size_t worker_count() {
  static const size_t count = tbb::info::default_concurrency();
  return count;
}

size_t current_worker() { return std::max(tbb::this_task_arena::current_thread_index(), 0); }

void limit_workers(size_t lanes) { worker_limit = lanes; }

void after_fork(std::function<void()> in_child) {
  std::lock_guard lock(fork_handlers().mutex);
  fork_handlers().in_child.push_back(std::move(in_child));
}

}  // namespace quorvane
