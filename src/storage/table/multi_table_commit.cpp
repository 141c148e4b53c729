#include "storage/table/multi_table_commit.h"

#include <algorithm>

#include "data/storage_error.h"
#include "storage/format/stale_temporaries.h"
#include "storage/on_demand/on_demand_storage.h"
#include "storage/on_demand/replay.h"
#include "storage/side_files/multi_table_recovery.h"
#include "storage/table/publish.h"
#include "storage/table/table_writer.h"

namespace quorvane {
namespace {

/// Runs `steps` with all the tables marked as being modified.
void change_files_of(std::span<Table* const> tables, FunctionRef<void()> steps) {
  if (tables.empty()) return steps();
  tables[0]->state().modify_files([&] { change_files_of(tables.subspan(1), steps); });
}

}  // namespace

/// Commits the changes of several tables by two-phase commit over their write-ahead logs: every log is prepared, and
/// the Commit record in the first log decides.
class MultiTableCommit {
 public:
  MultiTableCommit(std::vector<TableChanges> all, CommitOutcome& outcome, CallContext& context)
      : outcome_(outcome), context_(context) {
    std::erase_if(all, [](const TableChanges& table) { return table.changes.empty(); });
    std::ranges::sort(all, is_locked_before, [](const TableChanges& table) -> Table& { return *table.table; });
    for (TableChanges& table : all) {
      TableWriter& writer = writers_.emplace_back(table.table, context, Locking::alone);
      for (ChangeSet& change : table.changes) writer.add(std::move(change));
      writer.mark_indexes_stale();
      tables_.push_back(table.table.get());
      if (!writer.state_.in_memory()) on_disk_.push_back(&writer);
    }
    // The log of a temporary table must not decide for others: it is swept away after a crash.
    std::ranges::stable_partition(on_disk_,
                                  [](TableWriter* writer) { return !is_temporary_path(writer->table().path()); });
  }

  void run() {
    if (writers_.size() == 1) {
      outcome_ = CommitOutcome::unknown;
      writers_[0].publish_draft();
    } else {
      change_files_of(tables_, [&] {
        write_logs();
        publish();
      });
      for (TableWriter& writer : writers_) writer.state_.maybe_compact(context_);
    }
    outcome_ = CommitOutcome::committed;
    for (TableWriter* writer : on_disk_) writer->state_.files().sync(context_.durability);
  }

 private:
  /// Above "fast" the records must reach the disk in their order, or a power cut could leave a Commit in one log
  /// without the changes in another.
  void sync_log(TableWriter& writer) const {
    if (context_.durability != DurabilityLevel::fast) writer.state_.files().sync(DurabilityLevel::max);
  }

  void write_logs() {
    std::vector<Path> paths;
    for (TableWriter* writer : on_disk_) paths.push_back(writer->table().path());
    transaction_ = new_log_transaction(context_);
    for (TableWriter* writer : on_disk_) {
      writer->create_empty_file();
      transaction_.tables = tables_as_seen_from(writer->table().path(), paths);
      writer->state_.files().prepare(transaction_, writer->draft_.changes, *writer->schema_, context_);
      sync_log(*writer);
    }
    outcome_ = CommitOutcome::unknown;
    if (!on_disk_.empty()) on_disk_[0]->state_.files().commit(transaction_);
    if (on_disk_.size() > 1) sync_log(*on_disk_[0]);
    outcome_ = CommitOutcome::committed;
  }

  /// The transaction is decided, so it is published even if writing the other Commit records fails.
  void publish() {
    std::exception_ptr failure;
    try {
      for (size_t i = 1; i < on_disk_.size(); ++i) on_disk_[i]->state_.files().commit(transaction_);
    } catch (const Error&) {
      failure = std::current_exception();
    }
    publish_atomically(tables_, [&] {
      for (TableWriter& writer : writers_) writer.state_.note(std::move(writer.draft_.changes));
    });
    if (failure) std::rethrow_exception(failure);
  }

  CommitOutcome& outcome_;
  CallContext& context_;
  std::deque<TableWriter> writers_;
  std::vector<Table*> tables_;
  std::vector<TableWriter*> on_disk_;
  LogTransaction transaction_;
};

void commit_changes(uint64_t txn_id, std::vector<TableChanges> tables, CallContext& context) {
  CommitOutcome outcome = CommitOutcome::not_committed;
  try {
    MultiTableCommit(std::move(tables), outcome, context).run();
  } catch (const Error& cause) {
    throw CommitError(txn_id, outcome, cause);
  }
}

}  // namespace quorvane
