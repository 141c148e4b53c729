// Files, mappings and file locks. Every change to the file system goes through here, where tests can
// inject faults. A failed system call throws an Error that names the file.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/call_context.h"
#include "base/function_ref.h"

namespace quorvane {

using Path = std::filesystem::path;

/// The unit in which file data reaches the disk. After a power cut each page of a file may be of another age.
inline constexpr uint64_t kDiskPageSize = 4096;

/// Says whether a change must be on stable storage before the call returns.
enum class Sync : bool { no, yes };

/// Returns whether the call's durability level requires a sync when a small file is replaced.
inline Sync sync_for(const CallContext& context) {
  return context.durability == DurabilityLevel::fast ? Sync::no : Sync::yes;
}

/// Identifies a version of a file by its metadata, without reading it.
struct FileStamp {
  uint64_t device = 0;
  uint64_t inode = 0;
  uint64_t size = 0;
  int64_t modified_nanoseconds = 0;

  bool same_file(const FileStamp& other) const { return device == other.device && inode == other.inode; }
  bool operator==(const FileStamp&) const = default;
};

enum class LockMode { shared, exclusive };

/// An open file descriptor, closed on exec. Reads and writes take an offset, so threads may share one File.
class File {
 public:
  enum class Mode {
    read,
    write,       // Reads and writes a file that exists.
    create,      // Like `write`, but creates the file if it is missing.
    create_new,  // Creates it, or fails with the kind already_exists.
  };

  File(const Path&, Mode);
  static std::optional<File> open_if_exists(const Path&, Mode);
  /// Creates a file in the system's temporary folder that has no name, and so vanishes when it is closed.
  static File unnamed();
  /// Opens a file, pipe or device for `append`, and empties it. For a pipe it waits until somebody reads.
  static File open_stream(const Path&, CallContext&);
  File(File&&) noexcept;
  File& operator=(File&&) noexcept;
  ~File();

  const Path& path() const { return path_; }
  FileStamp stamp() const;
  uint64_t size() const { return stamp().size; }

  /// Reads `length` bytes, or fewer where the file ends, and returns how many.
  size_t read_into(uint64_t offset, char* out, size_t length) const;
  /// Like `read_into`, but returns a string. By default it reads the whole file.
  std::string read(uint64_t offset = 0, uint64_t length = UINT64_MAX) const;

  void write(uint64_t offset, std::string_view bytes);
  /// Writes to a file from `open_stream`. While a pipe is full, it waits until the call is cancelled.
  void append(std::string_view bytes, CallContext&);
  void resize(uint64_t size);
  /// Reserves disk space for the first `size` bytes, growing the file if necessary. Touching a mapped page that has no
  /// space on a full disk would kill the process.
  void allocate(uint64_t size);
  void sync();
  /// Starts write-back of bytes that a later `sync` will wait for. It is only a hint, and never fails.
  void start_sync(uint64_t offset, uint64_t length);

  /// Takes the advisory lock if it is free. The lock belongs to this File: another File on the same path
  /// is excluded, in this process too, but another thread that uses this one is not.
  bool try_lock(LockMode);
  void unlock();

 private:
  friend class Mapping;
  File(Path path, int descriptor) : path_(std::move(path)), descriptor_(descriptor) {}

  Path path_;
  int descriptor_;
};

/// A shared memory mapping of the first `size` bytes of a file. It stays valid after the File is closed.
class Mapping {
 public:
  enum class Access { read, write };

  Mapping() = default;
  Mapping(const File&, uint64_t size, Access = Access::read);
  Mapping(Mapping&&) noexcept;
  Mapping& operator=(Mapping&&) noexcept;
  ~Mapping();

  /// Atomically maps another file at the same address, for reading and writing.
  void replace_file(const File&);
  /// Takes the pages out of the resident set of this process. They are mapped again when they are touched.
  void evict() const;

  std::string_view bytes() const { return {data_, size_}; }
  char* writable_bytes() const { return data_; }

 private:
  char* data_ = nullptr;
  size_t size_ = 0;
};

/// Polls `try_lock` until it succeeds, the call is cancelled, or its deadline passes with
/// "Database is locked (waited {}ms): {path}".
void wait_for_lock(const Path&, CallContext&, FunctionRef<bool()> try_lock);

/// Holds the advisory lock of a file, which must outlive it.
class FileLock {
 public:
  FileLock(File&, LockMode, CallContext&);
  FileLock(const FileLock&) = delete;
  ~FileLock() { file_.unlock(); }

 private:
  File& file_;
};

/// Returns the operating system's own words in an error of this file, such as "Permission denied".
std::string_view system_reason(const std::exception&);

/// These return nothing if the file does not exist.
std::optional<FileStamp> file_stamp(const Path&);
std::optional<std::string> read_file(const Path&);

/// Returns the sorted names in a directory; none where there is no such directory.
std::vector<std::string> list_directory(const Path&);

/// Creates the directory and those above it, where missing. Sync::yes syncs each new one in its parent.
void make_directories(const Path&, Sync = Sync::yes);

/// Removes a file and tells whether there was one.
bool remove_file(const Path&);

/// Removes a directory with all that it holds, if it exists.
void remove_tree(const Path&);

/// Renames a file atomically, replacing any file of the new name.
void rename_file(const Path& from, const Path& to);

/// Like `rename_file`, but fails with the kind already_exists if the name is taken.
void rename_file_if_free(const Path& from, const Path& to);

/// Puts the creation, renaming or removal of `file` on stable storage.
void sync_directory_of(const Path& file);

/// Syncs a file or a directory, unless it is missing.
void sync_if_exists(const Path&);

/// Returns "{path}.{process id}.{counter}.tmp".
Path unique_temp_file_name(const Path&);

/// Atomic replacement of a file: a new file beside `target` that is renamed over it when complete, and removed
/// otherwise. It stays locked while it is written, which distinguishes it from a leftover of a crashed process.
class TemporaryFile {
 public:
  explicit TemporaryFile(Path target);
  TemporaryFile(const TemporaryFile&) = delete;
  ~TemporaryFile();

  File& file() { return file_; }

  /// Renames the file to the target. Sync::yes syncs the file before and the directory after.
  void replace_target(Sync);
  /// Like `replace_target`, but fails with the kind already_exists if the target exists.
  void create_target(Sync);

 private:
  void install(Sync, void (*rename)(const Path&, const Path&));

  Path target_;
  File file_;
  bool installed_ = false;
};

/// Replaces the contents of a small file atomically: readers see the old bytes or the new ones.
void replace_file(const Path&, std::string_view bytes, Sync);

}  // namespace quorvane
