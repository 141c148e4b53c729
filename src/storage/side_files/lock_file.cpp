#include "storage/side_files/lock_file.h"

#include "base/error.h"
#include "storage/side_files/table_paths.h"

namespace quorvane {
namespace {

static_assert(sizeof(SharedCounters) == 1024 && std::atomic<uint64_t>::is_always_lock_free);

Path lock_file_path(const Path& table) { return beside(table, ".lock"); }

}  // namespace

LockFile::LockFile(const Path& table) : path_(lock_file_path(table)) {}

void LockFile::attach() {
  File file(path_, File::Mode::create);
  FileStamp stamp = file.stamp();
  file.allocate(sizeof(SharedCounters));
  if (mapped_file_) {
    mapping_.replace_file(file);
    ++generation_;
  } else {
    mapping_ = Mapping(file, sizeof(SharedCounters), Mapping::Access::write);
  }
  mapped_file_ = stamp;
  counters_ = reinterpret_cast<SharedCounters*>(mapping_.writable_bytes());
}

void LockFile::try_to_attach() {
  try {
    if (!is_attached()) attach();
  } catch (const Error&) {
    // Reading works without the lock file, at the price of checking the table's files for every snapshot.
  }
}

void LockFile::attach_to_locked_file() {
  if (!is_attached_to(locked_file_)) attach();
}

std::optional<File> LockFile::try_lock_shared() const {
  if (!is_shared()) return std::nullopt;
  std::optional<File> file = File::open_if_exists(path_, File::Mode::read);
  return file && file->try_lock(LockMode::shared) ? std::move(file) : std::nullopt;
}

void LockFile::lock(CallContext& context) {
  for (;; handle_.reset()) {
    if (!handle_) locked_file_ = handle_.emplace(path_, File::Mode::create).stamp();
    wait_for_lock(path_, context, [&] { return handle_->try_lock(LockMode::exclusive); });
    try {
      std::optional<FileStamp> named = file_stamp(path_);
      if (named && named->same_file(locked_file_)) return;
    } catch (const Error&) {
      unlock();
      throw;
    }
    unlock();
  }
}

Activity read_activity(const Path& table) {
  Activity activity = Activity::none;
  if (std::optional<File> file = File::open_if_exists(lock_file_path(table), File::Mode::read))
    file->read_into(offsetof(SharedCounters, activity), reinterpret_cast<char*>(&activity), sizeof activity);
  return activity;
}

}  // namespace quorvane
