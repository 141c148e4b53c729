// The steps by which the holder of a table's lock changes its files. Each makes a change visible with one write to an
// append file, one rename, or one write of the header. Appends move the FileState on; after any other step, and after
// an error, the files must be looked at again.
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

  /// Cuts torn ends, closes a decided transaction, and finishes a fold that has got as far as its header.
  void repair(CallContext&);

  /// Writes the table file, with all that the snapshot shows, where there is none.
  ImagePtr create(const Snapshot&, CallContext&);

  /// Writes changes that go to a side file.
  void write_beside(WriteTarget, std::span<const ChangeSet>, const TableSchema&, CallContext&);

  /// Writes the changes of a transaction that spans tables, and later its Commit.
  void prepare(const LogTransaction&, std::span<const ChangeSet>, const TableSchema&);
  void commit(const LogTransaction&);

  /// Writes groups for all that the snapshot shows beyond `image`, and returns an image of them. Nothing names them
  /// yet.
  ImagePtr write_groups_ahead(const Snapshot&, const ImagePtr&, CallContext&);

  /// Makes the table file hold all that the snapshot shows, which stands on `image`.
  void fold(const Snapshot&, const ImagePtr&, CallContext&);

  /// Puts a new file with the rows of the snapshot in the place of the table file and its side files.
  void rewrite(const Snapshot&, const SchemaChange&, CallContext&);

  /// Changes the footer's schema, or the header's codec, and nothing else.
  void write_schema(SchemaPtr, CallContext&);
  void write_codec(BlockCodec, CallContext&);

  /// Removes all files but the lock file.
  void remove_all();

  // Any thread may call these, without the lock.

  /// Puts on stable storage what the level asks for before a call returns.
  void sync(DurabilityLevel);
  void sync_all();

  void reset_after_fork() { std::construct_at(&syncing_); }

 private:
  /// Are bits that say what was written and not yet synced; `table` stands for ".deltastore" too.
  enum Part : unsigned { table = 1, delta = 2, log = 4, directory = 8, listing = 16, blobs = 32 };

  void append(Part, std::string_view bytes);
  File& handle_of(Part);
  void close_handles();
  void replace_delta_store(std::span<const ChangeSet>, const TableSchema&, CallContext&);
  void finish_fold(CallContext&);
  uint32_t flags_for_fold() const;
  Sync sync_before_naming(bool replaces_files, const CallContext&);
  void sync_parts(unsigned parts);

  const TablePaths& paths_;
  FileState& state_;
  std::vector<Path> listing_files_;
  std::optional<File> delta_;
  std::optional<File> log_;
  uint64_t restarts_ = 0;  // Tells which side files the handles belong to.
  std::mutex syncing_;
  std::atomic<unsigned> unsynced_ = table | delta | log | directory | listing;
};

}  // namespace quorvane
