#include "fts/background_task.h"

#include "base/fork.h"

namespace quorvane::fts {

BackgroundTask::~BackgroundTask() {
  if (thread_.joinable()) thread_.join();
}

std::unique_lock<std::mutex> BackgroundTask::lock_when_idle(CallContext& context) {
  std::unique_lock guard(mutex_);
  while (is_running_) {
    context.check_cancelled();
    finished_.wait_for(guard, std::chrono::milliseconds(2));
  }
  if (thread_.joinable()) thread_.join();
  return guard;
}

void BackgroundTask::start(std::function<void(CallContext&)> job, CallContext& context) {
  std::unique_lock guard = lock_when_idle(context);
  is_running_ = true;
  context_.cancelled = is_cancelled_;
  try {
    thread_ = std::thread([this, job] { run(job); });
  } catch (const std::exception&) {
    guard.unlock();
    run(job);
  }
}

void BackgroundTask::run(const std::function<void(CallContext&)>& job) {
  const EngineGuard in_engine;
  std::exception_ptr error;
  try {
    job(context_);
  } catch (...) {
    error = std::current_exception();
  }
  std::lock_guard guard(mutex_);
  if (!error_ && !is_cancelled_) error_ = std::move(error);
  is_running_ = false;
  finished_.notify_all();
}

void BackgroundTask::cancel() {
  std::lock_guard guard(mutex_);
  context_.cancelled = is_cancelled_ = true;
}

bool BackgroundTask::is_running() const {
  std::lock_guard guard(mutex_);
  return is_running_;
}

void BackgroundTask::wait(CallContext& context) { lock_when_idle(context); }

void BackgroundTask::report_error() {
  std::lock_guard guard(mutex_);
  if (error_) std::rethrow_exception(std::exchange(error_, nullptr));
}

}  // namespace quorvane::fts
