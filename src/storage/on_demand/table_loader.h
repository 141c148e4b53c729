// Loads a consistent state of a table from its files, while other processes modify them or crash doing so.
//
// The protocol is optimistic, like a seqlock: read epoch and header, then the side files, then epoch and header again,
// and retry if they differ. Loading is incremental, so only bytes appended since the last load are read. The class is
// not thread-safe.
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
  uint64_t end = 0;   // The records before this offset have taken effect.
  uint64_t size = 0;  // Bytes between `end` and `size` are a torn tail or an uncommitted transaction.
};

/// How far the files of a table have been read, and what a writer must know about them.
struct FileState {
  ImagePtr image;  // Null while there is no table file.
  std::optional<FileStamp> store;
  AppendFileState delta;
  AppendFileState log;
  LogHeader log_header;
  size_t delta_columns = 0;     // The number of columns in the records of ".delta".
  uint64_t appended_rows = 0;   // The rows that ".delta" and the log insert, deleted since or not.
  bool log_names_rows = false;  // The log has updates or deletions.
  bool log_has_updates = false;
  bool log_has_multi_table = false;
  /// A multi-table transaction at the end of the log that lacks its Commit here, but has it in the deciding log.
  std::optional<LogTransaction> committed_elsewhere;
  /// True if nothing may be appended until the side files have been compacted.
  bool needs_compaction = false;
  /// Set if the header names a footer that is missing, so that `image` is an older state: the rows that it counted.
  std::optional<uint64_t> rows_before_fallback;
  uint64_t column_drops = 0;  // How far into the ColumnDropJournal the schema is.
  RowId highest_id = {};
  uint64_t restarts = 0;  // Incremented whenever the side files may have been replaced.

  uint64_t appended_bytes() const { return delta.end + log.end; }
  uint32_t compacted_flags() const {
    return image ? image->header.flags & (kDeltaCompactedFlag | kLogCompactedFlag) : 0;
  }
  bool needs_recovery() const {
    return compacted_flags() || committed_elsewhere || needs_compaction || delta.size > delta.end || log.size > log.end;
  }
};

class TableLoader {
 public:
  TableLoader(Catalog& catalog, const std::string& name, const TablePaths& paths, LockFile& lock)
      : catalog_(catalog), name_(name), paths_(paths), lock_(lock) {}

  /// Tells from the shared counters alone, without a system call, whether the table has changed.
  bool counters_have_moved() const;
  /// Also detects a replaced table file and a recreated directory, at the cost of one stat().
  bool may_be_stale() const;

  /// Brings `table` up to date, or empties it if the table does not exist. After an error nothing has changed.
  void reload(LazySnapshot& table);

  /// Makes the next reload start from scratch.
  void forget() { version_.reset(); }

  /// The holder of the write lock updates this state as it appends.
  FileState& state() { return state_; }
  void note_epoch(TableEpoch epoch);
  /// Counts the reloads that found the table changed.
  uint64_t changes_found() const { return changes_found_; }
  uint64_t incarnation() const { return version_ ? version_->incarnation : 0; }

 private:
  /// What must be equal before and after the files are read for the result to be consistent.
  struct FileVersion {
    TableEpoch epoch;
    uint64_t incarnation;
    bool dropping;
    std::optional<FileStamp> table;
    std::string header;
    ColumnDropJournal::Progress column_drops;

    bool same_groups(const FileVersion&) const;
    bool same_state(const FileVersion& other) const {
      return epoch == other.epoch && column_drops == other.column_drops && same_groups(other);
    }
  };
  struct Reading;

  FileVersion current_version();
  Reading read(const FileVersion&, bool is_last_resort);
  void read_side_files(Reading&) const;
  std::optional<Snapshot> start_of(Reading&) const;
  bool install(Reading&, const FileVersion&, LazySnapshot& table);

  Catalog& catalog_;
  const std::string& name_;
  const TablePaths& paths_;
  LockFile& lock_;
  std::optional<File> file_;
  FileStamp file_identity_;
  std::optional<FileVersion> version_;
  FileState state_;
  uint64_t changes_found_ = 0;
};

/// Returns a snapshot of the row groups alone, without side files.
Snapshot snapshot_of(const ImagePtr&);

}  // namespace quorvane
