// "{table file}.lock": the advisory lock that a table's writers take, and the counters that all processes share.
//
//   u64 epoch, u64 highest id given out, u64 incarnation, u64 activity, i64 highest AUTOINCREMENT number reserved,
//   u64 version of the catalog of indexes, u64 1 once a foreign key has referred to the table,
//   u64 the incarnation that began with the last CREATE or DROP, u64 1 while the table was never synced,
//   a ColumnDropJournal
//
// The file is never truncated, replaced or removed, and the counters change only through atomic operations on a shared
// mapping. Without a usable file, as in memory or in a read-only folder, the counters are private to this process.
#pragma once

#include <atomic>
#include <cstdint>
#include <optional>

#include "base/file.h"
#include "storage/side_files/column_drop_journal.h"
#include "storage/side_files/table_epoch.h"

namespace quorvane {

/// Tells the next holder of the lock what the previous one was doing if it crashed.
enum class Activity : uint64_t {
  none,
  dropping,  // The table is hidden from all processes. CREATE uses this state too, until the table is complete.
  writing,
  truncating,  // Writing, and the rows may be gone before the incarnation says so.
};

struct SharedCounters {
  std::atomic<uint64_t> epoch = 0;
  std::atomic<uint64_t> last_id = 0;
  std::atomic<uint64_t> incarnation = 0;
  std::atomic<Activity> activity = Activity::none;
  std::atomic<int64_t> reserved_numbers = 0;
  std::atomic<uint64_t> index_version = 0;  // Odd while the index catalog is being replaced.
  std::atomic<uint64_t> is_referenced = 0;
  std::atomic<uint64_t> created_incarnation = 0;
  /// Set from a CREATE at "fast" until the first sync. No file of the table is promised to survive a power cut yet, so
  /// its writers need no sync to protect what is there.
  std::atomic<uint64_t> never_synced = 0;
  ColumnDropJournal column_drops;
};

class LockFile {
 public:
  explicit LockFile(const Path& table);

  /// Any thread may use the counters at any time.
  SharedCounters& counters() const { return *counters_.load(); }

  TableEpoch epoch() const { return TableEpoch{counters().epoch.load()}; }

  /// Tags a counter value so that it differs from the values of earlier lock files at this path.
  uint64_t made_distinct(uint64_t count) const { return count + (generation_ << kGenerationShift); }
  /// Undoes `made_distinct`, which is of no use to other processes.
  static uint64_t shared_count(uint64_t distinct) { return distinct % (uint64_t{1} << kGenerationShift); }
  uint64_t incarnation() const { return made_distinct(counters().incarnation); }
  /// Tells whether the table of this incarnation was dropped, even if a new one has its name. TRUNCATE does not count.
  bool was_dropped_since(uint64_t incarnation) const {
    return made_distinct(counters().created_incarnation) > incarnation;
  }

  // The mapping. The caller serializes these calls.

  /// Tells whether the mapped file is still the one at the lock file's path.
  bool is_attached() const { return is_attached_to(file_stamp(path_)); }
  bool is_shared() const { return mapped_file_.has_value(); }
  /// Maps the file at that path, creating it if necessary. On failure the counters stay as they are.
  void try_to_attach();
  /// Maps the file that is locked, or throws.
  void attach_to_locked_file();

  /// Returns a file that holds the shared lock until it is closed, or nothing if a writer has the lock.
  std::optional<File> try_lock_shared() const;

  // The lock. The caller serializes these calls too, independently of those above.

  void lock(CallContext&);
  void unlock() { handle_->unlock(); }

  /// Syncs the counters.
  void sync() const { sync_if_exists(path_); }

  /// Closes the handle that a forked child shares with its parent, without releasing the parent's lock.
  void close_inherited_handle() { handle_.reset(); }

 private:
  static constexpr int kGenerationShift = 48;

  bool is_attached_to(const std::optional<FileStamp>& file) const {
    return file && mapped_file_ && file->same_file(*mapped_file_);
  }
  void attach();

  Path path_;
  mutable SharedCounters private_counters_;
  std::atomic<SharedCounters*> counters_ = &private_counters_;
  std::atomic<uint64_t> generation_ = 0;
  Mapping mapping_;  // It keeps its address when the file is replaced, since any thread may be using the counters.
  std::optional<FileStamp> mapped_file_;
  /// A separate handle from the mapped one: a mapping would keep the lock of a dead process alive in its forked child.
  std::optional<File> handle_;
  FileStamp locked_file_;
};

/// Reads the activity of a table that may not be open.
Activity read_activity(const Path& table);

}  // namespace quorvane
