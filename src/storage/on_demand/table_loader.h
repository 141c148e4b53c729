// Makes one state of a table out of its files, while other processes change them or are killed doing so.
//
// It reads epoch and header, then the side files, then header and epoch again, and starts anew if they have moved.
// It reads only what has come since its last look. One thread uses it at a time.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "storage/format/table_image.h"
#include "storage/side_files/lock_file.h"
#include "storage/side_files/table_paths.h"
#include "storage/side_files/wal_file.h"
#include "storage/snapshot/lazy_snapshot.h"

namespace quorvane {

class Catalog;

struct AppendFileState {
  uint64_t end = 0;   // What lies before has taken effect.
  uint64_t size = 0;  // What lies between is torn, or belongs to a transaction that nothing has decided.
};

/// Tells how far the files have been read, and what a writer must know of them.
struct FileState {
  ImagePtr image;  // It is null while there is no table file.
  std::optional<FileStamp> store;
  AppendFileState delta;
  AppendFileState log;
  LogHeader log_header;
  size_t delta_columns = 0;  // So many columns have the records of ".delta".
  bool log_has_updates = false;
  bool log_has_spanning = false;
  /// Is a transaction at the end of the log that has taken effect, since another log has its Commit.
  std::optional<LogTransaction> unsettled;
  /// Says that nothing may be added to the files as they are.
  bool needs_compaction = false;
  RowId highest_id = {};
  uint64_t restarts = 0;  // Moves whenever the side files may be others than before.

  uint32_t folded_flags() const { return image ? image->header.flags & (kDeltaFoldedFlag | kLogFoldedFlag) : 0; }
  bool needs_repair() const {
    return folded_flags() || unsettled || needs_compaction || delta.size > delta.end || log.size > log.end;
  }
};

class TableLoader {
 public:
  TableLoader(Catalog& catalog, const std::string& name, const TablePaths& paths, LockFile& lock)
      : catalog_(catalog), name_(name), paths_(paths), lock_(lock) {}

  /// Tells from the shared words alone, without a system call, whether a look would find news.
  bool words_have_moved() const;
  /// Also notices a table file that was replaced and a directory that was made anew.
  bool may_be_stale() const;

  /// Brings `table` up to date, and empties it if there is no such table. After an error nothing has changed.
  void look(LazySnapshot& table);

  /// Makes the next look start from nothing.
  void forget() { mark_.reset(); }

  /// Gives the state for the holder of the lock to move on, as it writes.
  FileState& state() { return state_; }
  void note_epoch(uint64_t epoch);
  uint64_t incarnation() const { return mark_ ? mark_->incarnation : 0; }

 private:
  /// Is what must stand still while the files are read.
  struct FileVersion {
    uint64_t epoch;
    uint64_t incarnation;
    bool dropping;
    std::optional<FileStamp> table;
    std::string header;

    bool same_groups(const FileVersion&) const;
    bool same_state(const FileVersion& other) const { return epoch == other.epoch && same_groups(other); }
  };
  struct Reading;

  FileVersion take_mark();
  Reading read(const FileVersion&, bool at_last);
  void read_side_files(Reading&) const;
  std::optional<Snapshot> start_of(Reading&) const;
  bool take_in(Reading&, const FileVersion&, LazySnapshot& table);

  Catalog& catalog_;
  const std::string& name_;
  const TablePaths& paths_;
  LockFile& lock_;
  std::optional<File> file_;
  FileStamp file_identity_;
  std::optional<FileVersion> mark_;
  FileState state_;
};

/// Returns the rows of the groups alone.
Snapshot snapshot_of(const TableImage&);

}  // namespace quorvane
