// Runs SQL texts in the background: a fixed set of worker threads behind one bounded first-in-first-out queue.
#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <future>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "query/executor/single_call.h"

namespace quorvane {

/// Where a job runs. The worker opens the databases, so a bad path fails the job like any other error.
struct JobPaths {
  Path directory;     // The current database.
  std::string table;  // The current table.
  Path root;
  std::optional<Path> temporary;
};

/// The text of the job's error, or nothing if it succeeded. Rows are not kept.
using JobOutcome = std::optional<std::string>;

/// What the submitter keeps of a job. Dropping it lets the job run on.
class JobTicket {
 public:
  JobTicket(std::shared_ptr<SingleCall>, std::future<JobOutcome>);

  /// Blocks until the job has ended. A job that never runs fails with "Scheduler channel closed". Call it only once.
  JobOutcome wait();

  /// Any thread may cancel, also while another waits.
  void cancel();

 private:
  std::shared_ptr<SingleCall> call_;
  std::future<JobOutcome> reply_;
  pid_t process_;  // In a forked child nobody is left to reply.
};

class QueryScheduler {
 public:
  /// Starts the workers. At most `max_queue` jobs may wait; those that are running don't count.
  QueryScheduler(size_t threads, size_t max_queue);
  /// Lets the running jobs finish, and drops those that wait.
  ~QueryScheduler();

  /// Returns nothing if the queue is full.
  std::optional<JobTicket> submit(std::string sql, std::shared_ptr<const JobPaths>);

  /// Returns the number of jobs that are running.
  size_t active_count() const { return active_; }

 private:
  struct ScheduledJob {
    std::string sql;
    std::shared_ptr<const JobPaths> paths;
    std::shared_ptr<SingleCall> call = std::make_shared<SingleCall>();
    std::promise<JobOutcome> reply = {};

    JobOutcome run() const;
  };

  /// Blocks until there is a job, and returns nothing once the scheduler shuts down.
  std::optional<ScheduledJob> take_job();
  void work();
  void shut_down();

  const size_t max_queue_;
  std::atomic<size_t> active_ = 0;
  std::vector<std::thread> workers_;

  std::mutex mutex_;  // Guards what follows.
  std::condition_variable wakeup_;
  std::deque<ScheduledJob> queue_;
  bool is_shutting_down_ = false;
};

}  // namespace quorvane
