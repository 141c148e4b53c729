// What one call carries through its statements: the session, the tables as they were seen, and the stage.
//
// The caller makes one for each call, and may set `cancelled` from any thread. Only the calling thread uses what
// is declared here; pool tasks see the Work.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/call_context.h"
#include "query/session/session.h"

namespace quorvane {

namespace sql {
struct Cte;
}

class ExecutorContext : public CallContext {
 public:
  /// Takes the durability from the session, and the memory limit from VREL_QUERY_MEMORY_MB.
  explicit ExecutorContext(Session&);
  ~ExecutorContext();

  Session& session;
  /// Is the session's open transaction while a statement runs in it, else null.
  Transaction* transaction = nullptr;
  /// Lets only the general road answer if false.
  bool use_fast_paths = true;
  /// Holds the name of the path that answered. Nothing is recorded unless somebody puts an empty text here.
  std::optional<std::string> stage;
  /// Lists the WITH queries around the statement that is running, the outermost first.
  std::vector<const sql::Cte*> with;

  /// Reads the clock anew and forgets the snapshots.
  void begin_statement();

  /// Returns the same snapshot whenever the statement asks for the table, or null if there is no such table.
  SnapshotPtr snapshot(const TableRef&);
  /// Makes the statement see this state of a table whose lock it holds.
  void pin_snapshot(const TableRef&, SnapshotPtr);
  bool has_read(const TableRef&) const;
  void forget_snapshots();

  /// Tells whether all tables still are as the statement saw them. If not, it forgets the snapshots that aren't
  /// pinned, and the caller binds again. After a few tries it takes them under the tables' locks instead.
  bool validate_snapshots();

  /// Keeps the first name of a statement.
  void record_execution_stage(std::string_view name);
  void append_execution_stage_detail(std::string_view detail);

 private:
  struct SeenTable;

  std::vector<SeenTable> tables_;
  int failed_looks_ = 0;
};

}  // namespace quorvane
