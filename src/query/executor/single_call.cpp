#include "query/executor/single_call.h"

#include "base/at_exit.h"
#include "base/error.h"
#include "base/fork.h"
#include "query/expressions/variables.h"
#include "txn/transaction.h"

namespace quorvane {
namespace {

void refuse_uncommitted_changes(Session& session) {
  session.transaction().run([](Transaction* open) {
    if (open && open->has_changes())
      throw Error{ErrorKind::invalid_input,
                  "The text left a transaction open, so its changes were rolled back: end the text with COMMIT"};
  });
}

}  // namespace

ExecutionResult SingleCall::run(const CallTarget& target, FunctionRef<ExecutionResult(ExecutorContext&)> body) {
  const EngineGuard guard;
  const BorrowedVariables variables({});
  Session session(target.root);
  session.use_database(target.table.database);
  session.use_table(target.table);
  if (target.temporary) session.borrow_temporary_database(target.temporary);

  ExecutorContext context(session);
  set_running(&context);
  AtExit stop_running([&] { set_running(nullptr); });
  ExecutionResult result = body(context);
  refuse_uncommitted_changes(session);
  return result;
}

void SingleCall::cancel() {
  std::lock_guard lock(mutex_);
  cancelled_ = true;
  if (running_) running_->cancelled = true;
}

void SingleCall::set_running(CallContext* context) {
  std::lock_guard lock(mutex_);
  running_ = context;
  if (context && cancelled_) context->cancelled = true;
}

}  // namespace quorvane
