#include "base/parallel.h"

#include <pthread.h>
#include <sched.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <exception>
#include <mutex>
#include <system_error>
#include <thread>

#include "base/fork.h"
#include "base/worker_limit.h"

namespace quorvane {
namespace {

std::atomic<size_t> worker_limit = 0;
thread_local size_t own_worker = 0;

/// Polls `is_ready` for a short while. The loops of one query follow each other closely, and waking a thread that
/// sleeps takes longer than many of them.
bool spin_until(FunctionRef<bool()> is_ready) {
  constexpr auto kLongestSpin = std::chrono::microseconds(200);
  if (is_ready()) return true;
  const auto deadline = std::chrono::steady_clock::now() + kLongestSpin;
  while (!is_ready()) {
    if (std::chrono::steady_clock::now() > deadline) return false;
    std::this_thread::yield();
  }
  return true;
}

/// The tasks of one `parallel_for`. It hands them out in order and remembers the first failure.
class Loop {
 public:
  Loop(CallContext& context, size_t tasks, FunctionRef<void(size_t)> task)
      : context_(context), task_(task), end_(tasks) {}

  void run_tasks() noexcept {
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
  std::mutex mutex_;  // Guards `failure_` and the writes of `end_`.
  std::exception_ptr failure_;
};

/// The threads that help with the loops of all callers.
class Pool {
 public:
  static Pool& of_process() {
    static Pool* pool = (after_fork([] { pool = new Pool; }), new Pool);
    return *pool;
  }

  /// Runs the loop on the calling thread and on up to `helpers` others, and returns when all have left it.
  void run(Loop& loop, size_t helpers) {
    Job job{.loop = loop, .vacancies = helpers};
    offer(job);
    loop.run_tasks();
    withdraw(job);
  }

 private:
  struct Job {
    Loop& loop;
    size_t vacancies;
    std::atomic<size_t> helpers = 0;  // The job may be destroyed as soon as this is back at 0.
  };

  std::unique_lock<std::mutex> lock_briefly() {
    std::unique_lock lock(mutex_, std::defer_lock);
    if (!spin_until([&] { return lock.try_lock(); })) lock.lock();
    return lock;
  }

  void start_threads() {
    try {
      for (; threads_ + 1 < worker_count(); ++threads_) std::thread(&Pool::serve, this, threads_ + 1).detach();
    } catch (const std::system_error&) {
      // Callers work on their own loops, so fewer threads only make them slower.
    }
  }

  /// Wakes two threads, each of which wakes two more if there is room for them: a wake-up costs microseconds.
  void wake(size_t vacancies) {
    for (size_t i = 0; i < std::min<size_t>(vacancies, 2); ++i) job_offered_.notify_one();
  }

  void offer(Job& job) {
    const size_t vacancies = job.vacancies;
    std::unique_lock lock = lock_briefly();
    start_threads();
    jobs_.push_back(&job);
    has_jobs_ = true;
    lock.unlock();
    wake(vacancies);
  }

  void close(Job& job) {
    std::erase(jobs_, &job);
    has_jobs_ = !jobs_.empty();
  }

  void withdraw(Job& job) {
    std::unique_lock lock = lock_briefly();
    close(job);
    lock.unlock();
    auto is_deserted = [&] { return job.helpers == 0; };
    if (spin_until(is_deserted)) return;
    lock.lock();
    job_left_.wait(lock, is_deserted);
  }

  Job& join_oldest_job() {
    std::unique_lock<std::mutex> lock;
    while (!lock) {
      const bool saw_job = spin_until([&] { return has_jobs_.load(); });
      lock = lock_briefly();
      // A thread that comes too late for a short loop spins again, since the next one is likely to follow.
      if (!saw_job && jobs_.empty()) job_offered_.wait(lock);
      if (jobs_.empty()) lock.unlock();
    }
    Job& job = *jobs_.front();
    ++job.helpers;
    const size_t vacancies = --job.vacancies;
    if (vacancies == 0) close(job);
    lock.unlock();
    wake(vacancies);
    return job;
  }

  [[noreturn]] void serve(size_t worker) {
    pthread_setname_np(pthread_self(), "quorvane-worker");
    own_worker = worker;
    for (;;) {
      Job& job = join_oldest_job();
      job.loop.run_tasks();
      std::unique_lock lock = lock_briefly();
      close(job);
      if (--job.helpers == 0) job_left_.notify_all();
    }
  }

  std::mutex mutex_;        // Guards what follows, and the counters of all jobs; the atomics may be read without it.
  std::vector<Job*> jobs_;  // Those that can use more threads, the oldest first.
  std::atomic<bool> has_jobs_ = false;
  size_t threads_ = 0;
  std::condition_variable job_offered_;
  std::condition_variable job_left_;
};

size_t count_usable_processors() {
  cpu_set_t usable;
  if (sched_getaffinity(0, sizeof usable, &usable) == 0) return CPU_COUNT(&usable);
  return std::max(std::thread::hardware_concurrency(), 1u);
}

}  // namespace

void parallel_for(CallContext& context, size_t tasks, FunctionRef<void(size_t)> task) {
  Loop loop(context, tasks, task);
  const size_t limit = worker_limit;
  size_t workers = std::min({tasks, worker_count(), limit ? limit : tasks});
  if (WorkerLimit* of_query = WorkerLimit::current()) workers = of_query->grant(workers);
  if (workers <= 1)
    loop.run_tasks();
  else
    Pool::of_process().run(loop, workers - 1);
  loop.throw_failure();
}

size_t worker_count() {
  static const size_t count = count_usable_processors();
  return count;
}

size_t current_worker() { return own_worker; }

void limit_workers(size_t workers) { worker_limit = workers; }

}  // namespace quorvane
