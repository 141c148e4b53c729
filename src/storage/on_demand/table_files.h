// The operations with which the holder of the write lock modifies a table's files. Each becomes visible atomically,
// through one append, one rename or one write of the header. Appends keep the FileState current. After any other
// operation, and after an error, the caller must reload it.
//
// What keeps a table whole in a power cut is the order of syncs: nothing is named, by a header or a rename, before it
// is durable, and nothing is removed before its replacement is. That holds at every durability level, except for a
// table that was never synced and so has nothing to lose. The level only says which appends and headers are synced.
#pragma once

#include <atomic>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "storage/format/blob_store.h"
#include "storage/on_demand/table_loader.h"
#include "storage/on_demand/write_target.h"
#include "storage/snapshot/schema_change.h"

namespace quorvane {

class TableFiles {
 public:
  TableFiles(const TablePaths& paths, FileState& state, const LockFile& lock_file)
      : paths_(paths), state_(state), lock_file_(lock_file) {}

  /// Says whether new data must be synced before it is named.
  Sync sync_before_naming() const { return lock_file_.counters().never_synced ? Sync::no : Sync::yes; }

  /// Crash recovery: truncates torn tails, closes a transaction that another log has committed, and finishes a
  /// compaction whose header is already written.
  void recover(CallContext&);

  /// Creates the table file, which must not exist, with the rows of the snapshot.
  ImagePtr create(const Snapshot&, CallContext&);

  /// Writes changes that go to a side file.
  void write_side_file(WriteTarget, std::span<const ChangeSet>, const TableSchema&, CallContext&);

  /// Appends one small row, which has a coerced value for each column, to the side file that can hold it.
  void append_row(RowId, std::span<const Value>, const TableSchema&, CallContext&);

  /// The two phases of a multi-table transaction: its changes first, its Commit record later.
  void prepare(const LogTransaction&, std::span<const ChangeSet>, const TableSchema&, CallContext&);
  void commit(const LogTransaction&);

  /// Writes row groups for all that the snapshot has beyond `image`, and returns an image that includes them. No header
  /// refers to them yet.
  ImagePtr write_groups_ahead(const Snapshot&, const ImagePtr&, CallContext&);

  /// Makes the table file hold all rows of the snapshot, which must be based on `image`.
  void compact(const Snapshot&, const ImagePtr&, CallContext&);

  /// Replaces the table file and its side files by a new file with the rows of the snapshot.
  void rewrite(const Snapshot&, const SchemaChange&, CallContext&);

  /// Changes the footer's schema, or the header's codec, and nothing else.
  void write_schema(SchemaPtr, CallContext&);
  void write_codec(BlockCodec, CallContext&);

  /// Gives back the disk space of groups and blobs that were written but that no header has named, because the write
  /// failed or was abandoned. No snapshot that has them may be read afterwards. It reports no error.
  void discard_unnamed_bytes() noexcept;

  /// Removes all files but the lock file.
  void remove_all();

  // Any thread may call these, without the lock.

  /// Syncs what the durability level promises when a call returns.
  void sync(DurabilityLevel);
  /// Syncs all changes so far, of whichever process. It assumes that the table is not in the state `never_synced`.
  void sync_all();
  /// Makes the next `sync_all` sync every file, because another process has written some.
  void note_foreign_change() { unsynced_ |= foreign; }

  void reset_after_fork() { std::construct_at(&syncing_); }

 private:
  /// Bit flags for what was written but not yet synced.
  enum Part : unsigned { table = 1, delta = 2, log = 4, directory = 8, foreign = 16 };

  /// The sizes of the files before unnamed bytes were added.
  struct Extents {
    std::optional<FileStamp> table;
    BlobStoreExtent blobs;
  };

  void append(Part, std::string_view bytes);
  File& handle_of(Part);
  void close_handles();
  void replace_delta_store(std::span<const ChangeSet>, const TableSchema&, CallContext&);
  void finish_compaction(CallContext&);
  uint32_t compaction_flags() const;
  Sync sync_for_groups() const;
  void sync_earlier_appends(const CallContext&);
  void append_to_log(std::string_view records, const CallContext&);
  void note_named_extents();
  void preserve_what_rows_lack(const Snapshot&);
  void sync_parts(unsigned parts);

  const TablePaths& paths_;
  FileState& state_;
  const LockFile& lock_file_;
  std::optional<Extents> named_;  // Set while there are unnamed bytes.
  std::optional<File> delta_;
  std::optional<File> log_;
  uint64_t restarts_ = 0;  // The value of `FileState::restarts` for which the handles were opened.
  std::mutex syncing_;
  std::atomic<unsigned> unsynced_ = foreign;
};

}  // namespace quorvane
