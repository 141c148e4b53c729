// The inside of a Table: what it shows, and its two locks.
//
// The writers' lock is a mutex and the lock file, held for a whole change. The state mutex guards what readers see and
// is held for moments. While a writer of this process has the table, what is in memory is the truth and readers leave
// the files alone; at all other times they bring it up to date from the files.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>

#include "storage/on_demand/table_files.h"
#include "storage/on_demand/table_loader.h"
#include "storage/side_files/lock_file.h"
#include "storage/snapshot/lazy_snapshot.h"
#include "storage/snapshot/memtable.h"
#include "storage/table/table.h"

namespace quorvane {

/// Says how much a reader does to learn of changes by other processes.
enum class Look { at_words, at_table_file, at_all_files };

class OnDemandStorage {
 public:
  OnDemandStorage(Catalog&, std::string name, const Path&, bool in_memory);

  const std::string& name() const { return name_; }
  const Path& path() const { return paths_.table; }
  bool in_memory() const { return in_memory_; }

  /// Takes the state mutex and brings the state up to date. It throws if there is no such table.
  [[nodiscard]] std::unique_lock<std::mutex> look(Look);

  /// Returns the snapshot with the unsaved rows after a look at the table file, or null if there is no such table.
  SnapshotPtr find_snapshot();

  const LockFile& lock_file() const { return lock_file_; }
  Catalog& catalog() const { return catalog_; }
  std::atomic<int64_t>& reserved_numbers() { return lock_file_.words().reserved_numbers; }

  /// Tells whether the table is known to exist, without reading a file.
  bool surely_exists();
  /// Tells whether closing the table would lose nothing.
  bool is_idle();
  bool has_unsaved_rows();

  // These need the state mutex.

  /// Returns the snapshot with the unsaved rows, or null if there is no such table.
  SnapshotPtr visible();
  const SchemaPtr& schema() const { return saved_.schema(); }
  BlockCodec codec() { return file_state().image ? file_state().image->header.codec() : codec_in_memory; }
  uint64_t epoch() const { return lock_file_.words().epoch; }
  /// Takes `count` ids that nobody else gets, and returns the one before them.
  RowId take_ids(uint64_t count);
  bool give_back_ids(RowId first, RowId last, uint64_t incarnation);
  std::optional<RowId> add_unsaved(const SchemaPtr& seen, std::span<const Value> row);
  bool is_due_for_auto_flush() const;
  Unflushed unflushed() const;

  uint64_t unsaved_steps = 0;
  bool changed_by_id = false;
  AutoFlush auto_flush;
  BlockCodec codec_in_memory = BlockCodec::none;

  // These take and release the writers' lock, any number of times on one thread.

  void lock(CallContext&);
  void unlock();
  /// Takes only its half that keeps this process's writers out.
  [[nodiscard]] std::unique_lock<std::recursive_timed_mutex> lock_in_process(CallContext&);

  // These need the writers' lock.

  /// Brings the state up to date and mends what a dead writer has left.
  void prepare(CallContext&);

  /// Returns the snapshot without the unsaved rows.
  SnapshotPtr saved();
  std::vector<ChangeSet> unsaved_changes();

  TableFiles& files() { return files_; }
  FileState& file_state() { return reader_.state(); }

  /// Runs steps that change files. If one fails, whatever is known of the files is given up.
  void change_files(FunctionRef<void()> steps);

  /// Runs `change` under the state mutexes of all tables, which come in the order of their locks, and moves their
  /// epochs.
  static void publish(std::span<Table* const>, FunctionRef<void()> change);

  // These say inside `publish` what the table has become.

  void note(std::vector<ChangeSet>, SnapshotPtr with_them = nullptr);
  void note_files_changed() { files_changed_ = true; }
  void note_new_incarnation(uint64_t last_id);
  void note_unsaved_rows_saved();

  /// Reads the files again after a step that changed no answer.
  void reload();
  /// Brings all side files into row groups, and removes them.
  void fold(CallContext&);
  /// Removes the side files that a fold has taken in, and folds those that have grown large. It reports no error: the
  /// change before it stands, and the next writer tries again.
  void maybe_compact(CallContext&);

  /// Takes the constraints out of the table's declared schema, after it has seen to it that the footer has them.
  void forget_declared_constraints(CallContext&);

  /// Makes the table appear when `build` has listed it and returned its rows. Until then it counts as half dropped.
  void create(CallContext&, FunctionRef<SnapshotPtr()> build);
  void drop(CallContext&);
  void finish_interrupted_drop(CallContext&);

  void reset_after_fork();

 private:
  void refresh(Look);
  void follow_with_unsaved_rows(const ImagePtr& before);
  void repair(bool writer_died, CallContext&);
  /// Makes the table vanish for everybody, and removes its files. Until `end_absence`, whoever finds it so after a kill
  /// finishes dropping it.
  void begin_drop();
  void end_absence(SnapshotPtr rows = nullptr);
  void move_epoch();
  void invalidate();

  Catalog& catalog_;
  const std::string name_;
  const TablePaths paths_;
  const bool in_memory_;
  LockFile lock_file_;

  std::recursive_timed_mutex writers_;
  int lock_depth_ = 0;
  TableLoader reader_;
  TableFiles files_;
  bool files_changed_ = false;

  std::mutex mutex_;
  /// Says that the holder of the writers' lock has prepared the table. Setting it needs both locks.
  bool writing_ = false;
  LazySnapshot saved_;
  uint64_t incarnation_ = 0;
  std::optional<Memtable> unsaved_;
  SnapshotPtr visible_;       // Is kept only while there are unsaved rows.
  SnapshotPtr visible_from_;  // Is the saved snapshot that it was made from.
};

}  // namespace quorvane
