// "{table file}.lock": the lock that a table's writers take, and eight words that all processes share.
//
//   u64 epoch, u64 highest id given out, u64 life, u64 activity, i64 highest AUTOINCREMENT number reserved,
//   u64 version of the catalog of indexes, u64 1 once a foreign key has referred to the table,
//   u64 the life that began with the last CREATE or DROP
//
// The file is never cut, replaced or removed, and the words change only through atomic operations on a shared mapping.
// Where there is no usable file, as in memory or in a read-only folder, the words belong to this process.
#pragma once

#include <atomic>
#include <cstdint>
#include <list>
#include <optional>

#include "base/file.h"

namespace quorvane {

/// Tells whoever gets the lock what the last holder was in the middle of.
enum class Activity : uint64_t {
  none,
  dropping,  // The table is gone for everybody. A table that is being created looks the same until it is whole.
  writing,
};

struct SharedCounters {
  std::atomic<uint64_t> epoch = 0;
  std::atomic<uint64_t> last_id = 0;
  std::atomic<uint64_t> incarnation = 0;
  std::atomic<Activity> activity = Activity::none;
  std::atomic<int64_t> reserved_numbers = 0;
  std::atomic<uint64_t> index_version = 0;  // It is odd while the catalog is being replaced.
  std::atomic<uint64_t> is_referenced = 0;
  std::atomic<uint64_t> created_incarnation = 0;
};

class LockFile {
 public:
  explicit LockFile(const Path& table);

  /// Any thread may use the words at any time.
  SharedCounters& words() const { return *words_.load(); }

  /// Returns a count of this lock file, made to differ from those of lock files that had this path before.
  uint64_t made_distinct(uint64_t count) const { return count + (generation_ << 48); }
  uint64_t incarnation() const { return made_distinct(words().incarnation); }
  /// Tells whether the table that had this life is gone, also if a new one has its name. TRUNCATE doesn't count.
  bool was_dropped_since(uint64_t incarnation) const {
    return made_distinct(words().created_incarnation) > incarnation;
  }

  // One thread at a time uses these.

  /// Tells whether the words are those of the file that the path names.
  bool is_attached() const { return is_attached_to(file_stamp(path_)); }
  bool is_shared() const { return mapped_file_.has_value(); }
  /// Maps that file, which it creates if need be. If that fails, the words stay as they are.
  void try_to_attach();
  /// Maps the file that is locked, or throws.
  void attach_to_locked_file();

  /// Returns a file that holds the shared lock until it is closed, if no writer has the lock.
  std::optional<File> try_to_keep_writers_out() const;

  // One thread at a time uses these, which may be another than above.

  void lock(CallContext&);
  void unlock() { handle_->unlock(); }

  /// Closes the handle that a forked child shares with its parent, and leaves the lock alone.
  void forget_parents_lock() { handle_.reset(); }

 private:
  bool is_attached_to(const std::optional<FileStamp>& file) const {
    return file && mapped_file_ && file->same_file(*mapped_file_);
  }
  void attach();

  Path path_;
  mutable SharedCounters own_words_;
  std::atomic<SharedCounters*> words_ = &own_words_;
  std::atomic<uint64_t> generation_ = 0;
  std::list<Mapping> mappings_;  // The earlier ones stay, since a thread may still be at their words.
  std::optional<FileStamp> mapped_file_;
  /// Is not the handle that was mapped: a mapping would keep the lock of a dead process alive in its forked child.
  std::optional<File> handle_;
  FileStamp locked_file_;
};

/// Reads the activity of a table that may not be open.
Activity read_activity(const Path& table);

}  // namespace quorvane
