// The files of one table's full-text index in "fts_indexes": a checkpoint (index_file.h), the log of later changes
// (wal.h), and the rows that both reflect (rows_file.h). All processes share them, under the lock "{table}.afts.lock".
//
// One step commits a change. A flush appends to the log and then to the rows file, and frames that no rows record
// covers are cut. A new index file is renamed into place after its rows file, whose name ties it to that index file.
//
// The class is not thread-safe, and reading and writing need the lock.
#pragma once

#include "fts/config.h"
#include "fts/rows_file.h"

namespace quorvane::fts {

struct StoredIndex {
  FtsIndexState state;
  /// Nothing if the rows file is missing, so that it is unknown which documents stand for rows.
  std::optional<TableVersion> table;
};

class IndexStore {
 public:
  /// Throws if no table can have the name.
  IndexStore(const Path& database_directory, std::string_view table);

  bool exists() const;

  /// Holds the lock. It creates the folder if need be.
  class Lock {
   public:
    Lock(const IndexStore&, CallContext&);

   private:
    File file_;
    FileLock lock_;
  };

  enum class Access { read_only, repair };

  /// Reads all files. Returns nothing if there are none, if they belong to an incarnation of the table before this one,
  /// or if the index file is damaged. To repair is to cut torn records, and to rename such an index file to
  /// ".incompatible".
  std::optional<StoredIndex> load(const FtsConfig&, uint64_t incarnation, Access, CallContext&);

  /// Returns what other processes have appended since this object last read or wrote the files. Returns nothing if the
  /// files must be loaded again.
  std::optional<IndexChange> read_appended(CallContext&);
  /// Makes the next `read_appended` return nothing.
  void forget() { is_known_ = false; }

  // These must follow `load` or `read_appended` under the same lock.

  /// Tells whether there is an index file with its rows file.
  bool can_append() const { return is_known_ && position_; }
  /// Returns false, and writes nothing, if a document is too large for the log.
  bool append_fts_wal(const IndexChange&, const TableVersion&, Sync, CallContext&);
  /// Replaces all files, durably. The state must be compacted.
  void write_fts_snapshot(const FtsIndexState&, const TableVersion&);

  /// Deletes the index. It takes the lock itself.
  void remove(CallContext&);

 private:
  /// How far the log and the rows file have been read.
  struct Position {
    Path rows_path;
    FileStamp rows_file;  // Its size is the end of the last record.
    uint64_t log_length = 0;
    TableVersion table;
  };

  Path with_suffix(std::string_view suffix) const { return index_path_.native() + std::string(suffix); }
  Path rows_path_for(uint32_t checksum) const;
  void remove_rows_files(const Path& except) const;
  void write_durably(const Path&, std::initializer_list<std::string_view> parts) const;
  MappedSnapshotPtr open_index_file(const FtsConfig&, Access, CallContext&);
  IndexChange advance(std::span<const RowsRecord>, std::string_view log, CallContext&);
  void cut_uncommitted_tails() const;

  const Path index_path_;
  const Path log_path_ = with_suffix(".wal");

  bool is_known_ = false;  // The members below describe the files.
  std::optional<FileStamp> index_file_;
  uint32_t checksum_ = 0;
  std::optional<Position> position_;  // Nothing if the files cannot be appended to.
};

}  // namespace quorvane::fts
