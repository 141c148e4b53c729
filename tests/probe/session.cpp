#include "query/session/session.h"

#include <arrow/type.h>

#include <list>
#include <mutex>

#include "database.h"
#include "query/executor/execute_sql.h"
#include "query/executor/select/query.h"
#include "query/session/statement_cache.h"

namespace quorvane::python {
namespace {

std::atomic<uint64_t> bytes_left_charged = 0;

/// A session that knows its running calls, so that another thread can cancel them.
class ProbeSession {
 public:
  explicit ProbeSession(DatabasePtr root, DurabilityLevel durability = DurabilityLevel::fast)
      : session_(std::move(root), durability) {}

  Session& session() { return session_; }

  auto call(auto&& body) {
    return without_gil([&] {
      Running running(*this);
      return body(*running.context);
    });
  }

  void cancel() {
    std::lock_guard lock(mutex_);
    for (ExecutorContext& context : running_) context.cancelled = true;
  }

 private:
  struct Running {
    explicit Running(ProbeSession& probe) : probe(probe) {
      std::lock_guard lock(probe.mutex_);
      context = probe.running_.emplace(probe.running_.end(), probe.session_);
    }
    ~Running() {
      std::lock_guard lock(probe.mutex_);
      probe.running_.erase(context);
    }

    ProbeSession& probe;
    std::list<ExecutorContext>::iterator context;
  };

  Session session_;
  std::mutex mutex_;
  std::list<ExecutorContext> running_;
};

std::unique_ptr<ProbeSession> open_session(const Path& root) {
  return std::make_unique<ProbeSession>(Database::open(root));
}

std::unique_ptr<ProbeSession> session_of(ProbeDatabase& probe) {
  return std::make_unique<ProbeSession>(probe.database, probe.durability);
}

Object run_sql(ProbeSession& probe, std::string_view text, bool fast_paths) {
  ExecutionResult result = probe.call([&](ExecutorContext& context) {
    context.use_fast_paths = fast_paths;
    struct Audit {
      ExecutorContext& context;
      ~Audit() { bytes_left_charged += context.memory.used; }
    } audit{context};
    return execute_sql(text, context);
  });
  return result.batch ? to_python(result.batch) : to_python(result.affected);
}

std::string stage(ProbeSession& probe, std::string_view text, bool parsed) {
  return probe.call([&](ExecutorContext& context) {
    context.stage.is_recorded = true;
    if (parsed) {
      execute_sql(*parsed_statements(text), context);
    } else {
      execute_sql(text, context);
    }
    return context.stage.text;
  });
}

std::vector<std::pair<std::string, std::string>> describe(ProbeSession& probe, std::string_view text) {
  ArrowSchemaPtr schema = probe.call([&](ExecutorContext& context) {
    StatementList statements = parsed_statements(text);
    if (statements->size() != 1) throw Error{ErrorKind::invalid_input, "Only one statement can be described"};
    ArrowSchemaPtr described;
    auto describe = [&] {
      described = describe_query(statements->front(), context);
      return ExecutionResult{};
    };
    execute_as_statement(describe, context);
    return described;
  });
  std::vector<std::pair<std::string, std::string>> columns;
  for (const auto& field : schema->fields()) columns.emplace_back(field->name(), field->type()->ToString());
  return columns;
}

void use_table(ProbeSession& probe, std::string_view name) { probe.session().use_table(probe.session().resolve(name)); }

void cancel(ProbeSession& probe) { probe.cancel(); }

uint64_t left_charged() { return bytes_left_charged; }

const Class<ProbeSession> kSession{
    function<open_session>("Session(root)"),
    {
        method<run_sql>("sql(text, fast_paths=True)", "Returns a batch or a count."),
        method<stage>(
            "stage(text, parsed=False)",
            "Runs the text and returns the name of the path that answered. A parsed text takes no preparse path."),
        method<describe>("describe(text)", "Returns the names and types of a query's columns, and runs nothing."),
        method<use_table>("use_table(name)"),
        method<cancel>("cancel()", "Ends the statements that other threads are running in this session."),
    }};

const Methods<ProbeDatabase> kDatabase{method<session_of>("session()")};

const Functions kFunctions{
    function<left_charged>("bytes_left_charged()",
                           "Adds up what all calls of `sql` failed to give back to their budgets."),
};

}  // namespace
}  // namespace quorvane::python
