// The operations with which the holder of the write lock modifies a table's files. Each becomes visible atomically,
// through one append, one rename or one write of the header. Appends keep the FileState current. After any other
// operation, and after an error, the caller must reload it.
#pragma once

#include <atomic>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "storage/on_demand/table_loader.h"
#include "storage/on_demand/write_target.h"
#include "storage/snapshot/schema_change.h"

namespace quorvane {

class TableFiles {
 public:
  TableFiles(const TablePaths& paths, FileState& state, std::vector<Path> catalog_files);

  /// Crash recovery: truncates torn tails, closes a transaction that another log has committed, and finishes a
  /// compaction whose header is already written.
  void recover(CallContext&);

  /// Creates the table file, which must not exist, with the rows of the snapshot.
  ImagePtr create(const Snapshot&, CallContext&);

  /// Writes changes that go to a side file.
  void write_side_file(WriteTarget, std::span<const ChangeSet>, const TableSchema&, CallContext&);

  /// The two phases of a multi-table transaction: its changes first, its Commit record later.
  void prepare(const LogTransaction&, std::span<const ChangeSet>, const TableSchema&);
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

  /// Removes all files but the lock file.
  void remove_all();

  // Any thread may call these, without the lock.

  /// Syncs what the durability level promises when a call returns.
  void sync(DurabilityLevel);
  void sync_all();

  void reset_after_fork() { std::construct_at(&syncing_); }

 private:
  /// Bit flags for what was written but not yet synced. `table` includes ".deltastore".
  enum Part : unsigned { table = 1, delta = 2, log = 4, directory = 8, listing = 16, blobs = 32 };

  void append(Part, std::string_view bytes);
  File& handle_of(Part);
  void close_handles();
  void replace_delta_store(std::span<const ChangeSet>, const TableSchema&, CallContext&);
  void finish_compaction(CallContext&);
  uint32_t compaction_flags() const;
  Sync sync_before_naming(bool replaces_files, const CallContext&);
  void sync_parts(unsigned parts);

  const TablePaths& paths_;
  FileState& state_;
  std::vector<Path> listing_files_;
  std::optional<File> delta_;
  std::optional<File> log_;
  uint64_t restarts_ = 0;  // The value of `FileState::restarts` for which the handles were opened.
  std::mutex syncing_;
  std::atomic<unsigned> unsynced_ = table | delta | log | directory | listing;
};

}  // namespace quorvane
