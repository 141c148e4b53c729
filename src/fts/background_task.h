// A job that runs on a thread of its own, one at a time, and whose error is kept until somebody asks for it. Any thread
// may use the class.
#pragma once

#include <condition_variable>
#include <exception>
#include <functional>
#include <mutex>
#include <thread>

#include "base/call_context.h"

namespace quorvane::fts {

class BackgroundTask {
 public:
  /// Waits for the job.
  ~BackgroundTask();

  /// Waits for the previous job, then starts this one. If there is no thread to be had, it runs on the calling one.
  void start(std::function<void(CallContext&)> job, CallContext&);

  bool is_running() const;

  /// Returns once no job runs, or throws when the call is cancelled.
  void wait(CallContext&);

  /// Throws the error of a job that has failed, once.
  void report_error();

  /// Cancels this job and all later ones. That is no error of theirs.
  void cancel();

 private:
  std::unique_lock<std::mutex> lock_when_idle(CallContext&);
  void run(const std::function<void(CallContext&)>& job);

  CallContext context_;
  mutable std::mutex mutex_;  // Guards what follows.
  std::condition_variable finished_;
  bool is_running_ = false;
  bool is_cancelled_ = false;
  std::exception_ptr error_;
  std::thread thread_;
};

}  // namespace quorvane::fts
