// The query scheduler. Every Python thread has its own, or none.

#include "base/fork.h"
#include "python/connection.h"
#include "python/module_functions.h"
#include "query/executor/scheduler.h"

namespace quorvane::python {
namespace {

constexpr size_t kDefaultThreads = 4;
constexpr size_t kDefaultMaxQueue = 1024;
constexpr std::string_view kRefused = "Scheduler not initialized or queue full";

/// It shuts down when its thread ends.
thread_local std::unique_ptr<QueryScheduler> scheduler;

/// (success, error message)
using Outcome = std::pair<bool, std::string>;

Outcome to_outcome(const JobOutcome& error) { return {!error, error.value_or("")}; }

std::shared_ptr<const JobPaths> job_paths(const Path& table_path, const std::optional<Path>& root_dir,
                                          const std::optional<Path>& temp_dir) {
  const Path directory = folder_of_table(table_path);
  return std::make_shared<JobPaths>(directory, table_path.stem(), root_dir.value_or(folder_of_table(directory)),
                                    temp_dir);
}

std::optional<JobTicket> try_submit(std::string sql, std::shared_ptr<const JobPaths> paths) {
  return scheduler ? scheduler->submit(std::move(sql), std::move(paths)) : std::nullopt;
}

JobTicket submit(std::string sql, std::shared_ptr<const JobPaths> paths) {
  std::optional<JobTicket> ticket = try_submit(std::move(sql), std::move(paths));
  if (!ticket) throw Exception{PyExc_RuntimeError, kRefused};
  return *std::move(ticket);
}

// A thread that waits for workers holds no EngineGuard, so that it doesn't delay a fork.

Outcome wait_for(JobTicket& ticket) {
  const ReleasedGil released;
  return to_outcome(ticket.wait());
}

void init_query_scheduler(std::optional<size_t> threads, std::optional<size_t> max_queue) {
  if (threads == 0u) throw Exception{PyExc_ValueError, "num_threads must be at least 1"};
  const ReleasedGil released;
  scheduler = std::make_unique<QueryScheduler>(threads.value_or(kDefaultThreads), max_queue.value_or(kDefaultMaxQueue));
}

std::pair<bool, int64_t> get_scheduler_status() {
  if (!scheduler) return {false, -1};
  return {true, scheduler->active_count()};
}

Outcome execute_scheduled(std::string sql, const Path& table_path, const std::optional<Path>& root_dir,
                          const std::optional<Path>& temp_dir) {
  std::optional<JobTicket> ticket = try_submit(std::move(sql), job_paths(table_path, root_dir, temp_dir));
  return ticket ? wait_for(*ticket) : Outcome{false, kRefused};
}

std::vector<Outcome> execute_scheduled_batch(std::vector<std::string> texts, const Path& table_path,
                                             const std::optional<Path>& root_dir, const std::optional<Path>& temp_dir) {
  const std::shared_ptr<const JobPaths> paths = job_paths(table_path, root_dir, temp_dir);
  const ReleasedGil released;
  std::vector<JobTicket> tickets;
  for (std::string& sql : texts) tickets.push_back(submit(std::move(sql), paths));
  // The last job ends about last, so waiting for it first spares this thread a wake-up for each of the others.
  std::vector<Outcome> outcomes(tickets.size());
  for (size_t i = tickets.size(); i-- > 0;) outcomes[i] = to_outcome(tickets[i].wait());
  return outcomes;
}

struct ScheduledHandle {
  JobTicket ticket;
  bool is_waited_for = false;  // The interpreter lock guards it.
};

std::unique_ptr<ScheduledHandle> submit_scheduled(std::string sql, const Path& table_path,
                                                  const std::optional<Path>& root_dir,
                                                  const std::optional<Path>& temp_dir) {
  return std::make_unique<ScheduledHandle>(submit(std::move(sql), job_paths(table_path, root_dir, temp_dir)));
}

Outcome wait(ScheduledHandle& handle) {
  if (std::exchange(handle.is_waited_for, true)) throw Exception{PyExc_RuntimeError, "already waited"};
  return wait_for(handle.ticket);
}

void cancel(ScheduledHandle& handle) { handle.ticket.cancel(); }

}  // namespace

void add_scheduler_functions(PyObject* module) {
  // A child has none of the workers, so it must neither use nor join them.
  after_fork([] { std::ignore = scheduler.release(); });
  // The main thread's running jobs finish before `exit` closes the engine to them.
  Py_AtExit([] { scheduler.reset(); });

  add_functions(
      module,
      std::vector{
          function<init_query_scheduler>("init_query_scheduler(num_threads=None, max_queue=None)",
                                         "Initialize the query scheduler with specified number of threads and\n"
                                         "an optional bound on queued queries (admission control)."),
          function<get_scheduler_status>("get_scheduler_status()",
                                         "Get scheduler status - returns (initialized: bool, active_count: int or -1)"),
          function<execute_scheduled>("execute_scheduled(sql, table_path, root_dir=None, temp_dir=None)",
                                      "Execute a query through the scheduler (for parallel execution)\n"
                                      "Returns a tuple of (success: bool, error_message: str)"),
          function<execute_scheduled_batch>("execute_scheduled_batch(sqls, table_path, root_dir=None, temp_dir=None)",
                                            "Execute multiple queries in parallel through the scheduler\n"
                                            "Returns list of (success: bool, error_message: str)"),
          function<submit_scheduled>(
              "submit_scheduled(sql, table_path, root_dir=None, temp_dir=None)",
              "Queue a SQL text and return a ScheduledHandle at once, by which to wait for the job\n"
              "or cancel it. Raises RuntimeError if the thread has no scheduler or its queue is full."),
      });
  add_class<ScheduledHandle>(
      module,
      no_constructor("ScheduledHandle", "Submit a query through the scheduler and return a cancellable handle."),
      std::vector{
          method<cancel>("cancel()", "Request cancellation; the query observes the token at its next batch boundary."),
          method<wait>("wait()", "Block until the query finishes. Returns (success, error_message)."),
      });
}

}  // namespace quorvane::python
