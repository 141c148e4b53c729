// The state of one call into the executor: its session, the snapshots that the running statement reads, and the
// execution stage.
//
// The caller makes one for each call, and may set `cancelled` from any thread. Only the calling thread uses what
// is declared here; pool tasks see only the CallContext.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/call_context.h"
#include "files/open_files.h"
#include "query/session/session.h"

namespace quorvane {

namespace sql {
struct Cte;
}

/// The name of the code path that answered a statement, perhaps with details behind it. EXPLAIN ANALYZE shows it.
struct ExecutionStage {
  bool is_recorded = false;         // The caller switches recording on.
  std::string text = {};            // Empty until a path has answered.
  std::string_view plan_note = {};  // Says why the statement did not run as planned, if it didn't.
};

/// Plans evaluate expressions early, on rows that the query as written may never evaluate them on. If a query fails
/// after that, it runs again without such moves, so that it raises only the errors that its text asks for.
enum class Speculation { allowed, used, forbidden };

class ExecutorContext : public CallContext {
 public:
  /// Takes the durability from the session, and the memory limit from VREL_QUERY_MEMORY_MB.
  explicit ExecutorContext(Session&);
  ~ExecutorContext();

  Session& session;
  /// The session's open transaction while a statement runs in it, else null.
  Transaction* transaction = nullptr;
  /// If false, every query takes the generic pipeline.
  bool use_fast_paths = true;
  ExecutionStage stage;
  Speculation speculation = Speculation::allowed;
  /// The WITH queries around the statement that is running, the outermost first.
  std::vector<const sql::Cte*> with;
  /// Rows that a query can read under these names as if they were tables. They hide stored tables and views.
  std::vector<std::pair<std::string_view, BatchPtr>> virtual_tables;
  OpenFiles files;
  /// The tables whose stored rows the statement has changed. Their full-text indexes follow once it has ended.
  std::vector<TablePtr> written_tables;

  /// Reads the clock again and releases the previous statement's snapshots and files.
  void begin_statement();

  /// Returns the same snapshot whenever the statement asks for the table, or null if there is no such table.
  SnapshotPtr snapshot(const TableRef&);
  /// Makes the statement see this state of a table whose lock it holds.
  void pin_snapshot(const TableRef&, SnapshotPtr);
  bool has_read(const TableRef&) const;
  void forget_snapshots();

  /// Optimistic validation: tells whether all snapshots are still current, and so belong to one point in time. If not,
  /// it releases those that aren't pinned, and the caller binds again. After a few failures it takes the snapshots
  /// under the tables' locks instead.
  bool validate_snapshots();

  /// Records the name unless the statement has recorded one already.
  void record_execution_stage(std::string_view name);
  /// Notes that the plan chose an index, and that the query scans the table after all.
  void note_index_route_fallback();

 private:
  struct TableSnapshot;

  bool validate_in_transaction();

  std::vector<TableSnapshot> tables_;
  int failed_validations_ = 0;
};

}  // namespace quorvane
