#include "query/executor/scheduler.h"

#include <unistd.h>

#include "base/assert.h"
#include "base/error.h"
#include "base/fork.h"
#include "query/executor/execute_sql.h"

namespace quorvane {
namespace {

constexpr const char* kChannelClosed = "Scheduler channel closed";

CallTarget open_target(const JobPaths& paths) {
  return {.root = Database::open(paths.root),
          .table = {Database::open(paths.directory), paths.table},
          .temporary = paths.temporary ? Database::open(*paths.temporary) : nullptr};
}

}  // namespace

JobTicket::JobTicket(std::shared_ptr<SingleCall> call, std::future<JobOutcome> reply)
    : call_(std::move(call)), reply_(std::move(reply)), process_(getpid()) {}

JobOutcome JobTicket::wait() {
  if (getpid() != process_) return kChannelClosed;
  try {
    return reply_.get();
  } catch (const std::future_error&) {
    return kChannelClosed;
  }
}

void JobTicket::cancel() {
  if (getpid() == process_) call_->cancel();
}

JobOutcome QueryScheduler::ScheduledJob::run() const {
  try {
    const EngineGuard guard;
    call->run(open_target(*paths), [&](ExecutorContext& context) { return execute_sql(sql, context); });
    return std::nullopt;
  } catch (const std::exception& error) {
    return error.what();
  }
}

QueryScheduler::QueryScheduler(size_t threads, size_t max_queue) : max_queue_(max_queue) {
  QV_ASSERT(threads > 0);
  try {
    while (workers_.size() < threads) workers_.emplace_back(&QueryScheduler::work, this);
  } catch (const std::exception& error) {
    shut_down();
    throw Error{ErrorKind::other, "failed to spawn thread: ", error.what()};
  }
}

QueryScheduler::~QueryScheduler() { shut_down(); }

std::optional<JobTicket> QueryScheduler::submit(std::string sql, std::shared_ptr<const JobPaths> paths) {
  ScheduledJob job{std::move(sql), std::move(paths)};
  JobTicket ticket(job.call, job.reply.get_future());
  {
    std::lock_guard lock(mutex_);
    if (queue_.size() >= max_queue_) return std::nullopt;
    queue_.push_back(std::move(job));
  }
  wakeup_.notify_one();
  return ticket;
}

std::optional<QueryScheduler::ScheduledJob> QueryScheduler::take_job() {
  std::unique_lock lock(mutex_);
  wakeup_.wait(lock, [&] { return is_shutting_down_ || !queue_.empty(); });
  if (is_shutting_down_) return std::nullopt;
  ScheduledJob job = std::move(queue_.front());
  queue_.pop_front();
  ++active_;
  return job;
}

void QueryScheduler::work() {
  while (std::optional<ScheduledJob> job = take_job()) {
    JobOutcome outcome = job->run();
    --active_;  // Before the reply, so that whoever has waited for a job no longer counts it.
    job->reply.set_value(std::move(outcome));
  }
}

void QueryScheduler::shut_down() {
  {
    std::lock_guard lock(mutex_);
    is_shutting_down_ = true;
    queue_.clear();  // Their submitters need not wait for the running jobs to learn of it.
  }
  wakeup_.notify_all();
  for (std::thread& worker : workers_) worker.join();
}

}  // namespace quorvane
