#include "base/file.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <system_error>
#include <thread>
#include <utility>

#include "base/error.h"
#include "base/fault.h"
#include "base/file_observer.h"

namespace quorvane {
namespace {

constexpr int kStreamPollMilliseconds = 10;

ErrorKind kind_of(int code) {
  if (code == ENOENT) return ErrorKind::not_found;
  if (code == EEXIST) return ErrorKind::already_exists;
  if (code == EACCES || code == EPERM || code == EROFS) return ErrorKind::permission_denied;
  return ErrorKind::io;
}

[[noreturn]] void fail(std::string_view verb, const Path& path, int code = errno) {
  throw Error{kind_of(code), "Cannot ", verb, " '", path.native(), "': ", std::generic_category().message(code)};
}

bool is_missing(int code) { return code == ENOENT || code == ENOTDIR; }

void inject(Fault fault, std::string_view verb, const Path& path) {
  if (fault == Fault::exit || fault == Fault::half_then_exit) _exit(kFaultExitCode);
  if (fault != Fault::none) fail(verb, path, fault == Fault::half ? ENOSPC : EIO);
}

void maybe_inject_fault(std::string_view verb, const Path& path) {
  inject(next_fault(FaultSite::file_change), verb, path);
}

std::atomic<FileObserver> observer = nullptr;

using Event = FileEvent::Kind;

void notify(Event kind, const Path& path, std::string_view new_path = {}) {
  if (FileObserver observe = observer) observe({.kind = kind, .path = path, .bytes = new_path});
}

void notify(Event kind, const File& file, uint64_t offset = 0, std::string_view bytes = {}) {
  if (FileObserver observe = observer) observe({kind, file.path(), file.stamp().inode, offset, bytes});
}

/// Repeats a system call that a signal has interrupted.
template <class Call>
auto retrying(Call call) {
  for (;;) {
    auto result = call();
    if (result != -1 || errno != EINTR) return result;
  }
}

int open_descriptor(const Path& path, File::Mode mode) {
  constexpr int kFlags[] = {O_RDONLY, O_RDWR, O_RDWR | O_CREAT, O_RDWR | O_CREAT | O_EXCL};
  int flags = kFlags[static_cast<int>(mode)];
  if (flags & O_CREAT) maybe_inject_fault("create", path);
  // Without O_NONBLOCK, opening a pipe would wait for its other end.
  if (mode == File::Mode::read) flags |= O_NONBLOCK;
  return retrying([&] { return ::open(path.c_str(), flags | O_CLOEXEC, 0666); });
}

FileStamp stamp_of(const struct stat& status) {
  return {status.st_dev, status.st_ino, static_cast<uint64_t>(status.st_size),
          status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec};
}

}  // namespace

void observe_files(FileObserver next) { observer = next; }

File::File(const Path& path, Mode mode) : File(path, -1) {
  const bool is_new = observer && !file_stamp(path);
  descriptor_ = open_descriptor(path, mode);
  if (descriptor_ < 0) fail("open", path);
  notify(is_new ? Event::create : Event::open, *this);
}

std::optional<File> File::open_if_exists(const Path& path, Mode mode) {
  int descriptor = open_descriptor(path, mode);
  if (descriptor < 0 && is_missing(errno)) return {};
  if (descriptor < 0) fail("open", path);
  File file(path, descriptor);
  notify(Event::open, file);
  return file;
}

File File::unnamed() {
  std::error_code error;
  const Path folder = std::filesystem::temp_directory_path(error);
  if (error) fail("find", "the temporary folder", error.value());
  std::string path = folder / "quorvane-XXXXXX";
  maybe_inject_fault("create", path);
  const int descriptor = ::mkostemp(path.data(), O_CLOEXEC);
  if (descriptor < 0) fail("create", path);
  ::unlink(path.c_str());
  return File(path, descriptor);
}

File File::open_stream(const Path& path, CallContext& context) {
  maybe_inject_fault("create", path);
  for (;;) {
    const int descriptor = retrying([&] { return ::open(path.c_str(), O_WRONLY | O_TRUNC | O_NONBLOCK | O_CLOEXEC); });
    if (descriptor >= 0) return File(path, descriptor);
    const int code = errno;
    if (std::error_code error; code != ENXIO || !std::filesystem::is_fifo(path, error)) fail("open", path, code);
    context.check_cancelled();
    std::this_thread::sleep_for(std::chrono::milliseconds(kStreamPollMilliseconds));
  }
}

File::File(File&& other) noexcept : path_(std::move(other.path_)), descriptor_(std::exchange(other.descriptor_, -1)) {}

File& File::operator=(File&& other) noexcept {
  std::swap(path_, other.path_);
  std::swap(descriptor_, other.descriptor_);
  return *this;
}

File::~File() {
  if (descriptor_ >= 0) ::close(descriptor_);
}

FileStamp File::stamp() const {
  struct stat status;
  if (::fstat(descriptor_, &status) != 0) fail("examine", path_);
  return stamp_of(status);
}

size_t File::read_into(uint64_t offset, char* out, size_t length) const {
  size_t done = 0;
  while (done < length) {
    ssize_t count = retrying([&] { return ::pread(descriptor_, out + done, length - done, offset + done); });
    if (count < 0) fail("read", path_);
    if (count == 0) break;
    done += count;
  }
  return done;
}

std::string File::read(uint64_t offset, uint64_t length) const {
  uint64_t end = size();
  std::string bytes(std::min(length, end - std::min(offset, end)), '\0');
  bytes.resize(read_into(offset, bytes.data(), bytes.size()));
  return bytes;
}

void File::write(uint64_t offset, std::string_view bytes) {
  Fault fault = next_fault(FaultSite::file_change);
  if (fault != Fault::none) {
    bytes = bytes.substr(0, fault == Fault::half || fault == Fault::half_then_exit ? bytes.size() / 2 : 0);
  }
  while (!bytes.empty()) {
    ssize_t count = retrying([&] { return ::pwrite(descriptor_, bytes.data(), bytes.size(), offset); });
    if (count < 0) fail("write", path_);
    notify(Event::write, *this, offset, bytes.substr(0, count));
    bytes.remove_prefix(count);
    offset += count;
  }
  inject(fault, "write", path_);
}

void File::append(std::string_view bytes, CallContext& context) {
  maybe_inject_fault("write", path_);
  while (!bytes.empty()) {
    if (const ssize_t count = retrying([&] { return ::write(descriptor_, bytes.data(), bytes.size()); }); count >= 0) {
      bytes.remove_prefix(count);
      continue;
    }
    if (errno != EAGAIN) fail("write", path_);
    context.check_cancelled();
    pollfd request{.fd = descriptor_, .events = POLLOUT};
    ::poll(&request, 1, kStreamPollMilliseconds);
  }
}

void File::resize(uint64_t size) {
  maybe_inject_fault("resize", path_);
  if (retrying([&] { return ::ftruncate(descriptor_, size); }) != 0) fail("resize", path_);
  notify(Event::resize, *this, size);
}

void File::allocate(uint64_t size) {
  maybe_inject_fault("allocate", path_);
  int code;
  do code = ::posix_fallocate(descriptor_, 0, size);
  while (code == EINTR);
  if (code != 0) fail("allocate", path_, code);
  notify(Event::resize, *this, this->size());
}

void File::sync() {
  maybe_inject_fault("sync", path_);
  if (retrying([&] { return ::fsync(descriptor_); }) != 0) fail("sync", path_);
  notify(Event::sync, *this);
}

void File::start_sync(uint64_t offset, uint64_t length) {
  ::sync_file_range(descriptor_, offset, length, SYNC_FILE_RANGE_WRITE);
}

bool File::try_lock(LockMode mode) {
  int operation = (mode == LockMode::shared ? LOCK_SH : LOCK_EX) | LOCK_NB;
  if (retrying([&] { return ::flock(descriptor_, operation); }) == 0) return true;
  if (errno != EWOULDBLOCK) fail("lock", path_);
  return false;
}

void File::unlock() { ::flock(descriptor_, LOCK_UN); }

Mapping::Mapping(const File& file, uint64_t size, Access access) {
  if (size == 0) return;
  int protection = access == Access::write ? PROT_READ | PROT_WRITE : PROT_READ;
  void* address = ::mmap(nullptr, size, protection, MAP_SHARED, file.descriptor_, 0);
  if (address == MAP_FAILED) fail("map", file.path());
  data_ = static_cast<char*>(address);
  size_ = size;
}

Mapping::Mapping(Mapping&& other) noexcept
    : data_(std::exchange(other.data_, nullptr)), size_(std::exchange(other.size_, 0)) {}

Mapping& Mapping::operator=(Mapping&& other) noexcept {
  std::swap(data_, other.data_);
  std::swap(size_, other.size_);
  return *this;
}

void Mapping::replace_file(const File& file) {
  if (::mmap(data_, size_, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_FIXED, file.descriptor_, 0) == MAP_FAILED)
    fail("map", file.path());
}

void Mapping::evict() const { ::madvise(data_, size_, MADV_DONTNEED); }

Mapping::~Mapping() {
  if (data_) ::munmap(data_, size_);
}

void wait_for_lock(const Path& path, CallContext& context, FunctionRef<bool()> try_lock) {
  using namespace std::chrono_literals;
  if (try_lock()) return;
  Deadline start = Deadline::clock::now();
  do {
    context.check_cancelled();
    Deadline now = Deadline::clock::now();
    if (now >= context.lock_deadline) {
      throw Error{ErrorKind::would_block, "Database is locked (waited ", (now - start) / 1ms, "ms): ", path.native()};
    }
    std::this_thread::sleep_for(100us);
  } while (!try_lock());
}

FileLock::FileLock(File& file, LockMode mode, CallContext& context) : file_(file) {
  wait_for_lock(file.path(), context, [&] { return file.try_lock(mode); });
}

std::string_view system_reason(const std::exception& error) {
  const std::string_view message = error.what();
  const size_t end_of_path = message.rfind("': ");
  return end_of_path == message.npos ? message : message.substr(end_of_path + 3);
}

std::optional<FileStamp> file_stamp(const Path& path) {
  struct stat status;
  if (::stat(path.c_str(), &status) == 0) return stamp_of(status);
  if (!is_missing(errno)) fail("examine", path);
  return {};
}

std::optional<std::string> read_file(const Path& path) {
  auto file = File::open_if_exists(path, File::Mode::read);
  if (!file) return {};
  return file->read();
}

std::vector<std::string> list_directory(const Path& path) {
  std::vector<std::string> names;
  std::error_code error;
  for (std::filesystem::directory_iterator entry(path, error), end; !error && entry != end; entry.increment(error)) {
    names.push_back(entry->path().filename());
  }
  if (error && !is_missing(error.value())) fail("list", path, error.value());
  std::ranges::sort(names);
  return names;
}

void make_directories(const Path& path, Sync sync) {
  std::error_code error;
  if (path.empty() || std::filesystem::is_directory(path, error)) return;
  if (path.has_relative_path()) make_directories(path.parent_path(), sync);
  maybe_inject_fault("create the directory", path);
  if (std::filesystem::create_directory(path, error) && observer)
    notify(Event::create_directory, File(path, File::Mode::read));
  if (error) fail("create the directory", path, error.value());
  if (sync == Sync::yes) sync_directory_of(path);
}

bool remove_file(const Path& path) {
  maybe_inject_fault("remove", path);
  const bool was_there = ::unlink(path.c_str()) == 0;
  if (!was_there && !is_missing(errno)) fail("remove", path);
  if (was_there) notify(Event::remove, path);
  return was_there;
}

void remove_tree(const Path& path) {
  maybe_inject_fault("remove", path);
  std::error_code error;
  std::filesystem::remove_all(path, error);
  if (error && !is_missing(error.value())) fail("remove", path, error.value());
  notify(Event::remove, path);
}

void rename_file(const Path& from, const Path& to) {
  maybe_inject_fault("replace", to);
  if (::rename(from.c_str(), to.c_str()) != 0) fail("replace", to);
  notify(Event::rename, from, to.native());
}

void rename_file_if_free(const Path& from, const Path& to) {
  maybe_inject_fault("create", to);
  if (::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) != 0) {
    // Some network file systems don't know the flag; a link refuses a taken name as well.
    if (errno != EINVAL || ::link(from.c_str(), to.c_str()) != 0) fail("create", to);
    ::unlink(from.c_str());
  }
  notify(Event::rename, from, to.native());
}

void sync_directory_of(const Path& file) {
  File(file.has_parent_path() ? file.parent_path() : Path("."), File::Mode::read).sync();
}

void sync_if_exists(const Path& path) {
  if (std::optional<File> file = File::open_if_exists(path, File::Mode::read)) file->sync();
}

Path unique_temp_file_name(const Path& path) {
  static std::atomic<uint64_t> counter = 0;
  return concat(path.native(), '.', ::getpid(), '.', counter++, ".tmp");
}

namespace {

/// Skips names that a dead process with the same id has left behind.
File create_beside(const Path& target) {
  for (;;) {
    try {
      return File(unique_temp_file_name(target), File::Mode::create_new);
    } catch (const Error& error) {
      if (error.kind() != ErrorKind::already_exists) throw;
    }
  }
}

}  // namespace

TemporaryFile::TemporaryFile(Path target) : target_(std::move(target)), file_(create_beside(target_)) {
  file_.try_lock(LockMode::exclusive);
}

TemporaryFile::~TemporaryFile() {
  if (!installed_ && ::unlink(file_.path().c_str()) == 0) notify(Event::remove, file_.path());
}

void TemporaryFile::replace_target(Sync sync) { install(sync, rename_file); }

void TemporaryFile::create_target(Sync sync) { install(sync, rename_file_if_free); }

void TemporaryFile::install(Sync sync, void (*rename)(const Path&, const Path&)) {
  if (sync == Sync::yes) file_.sync();
  rename(file_.path(), target_);
  installed_ = true;
  file_.unlock();
  if (sync == Sync::yes) sync_directory_of(target_);
}

void replace_file(const Path& path, std::string_view bytes, Sync sync) {
  TemporaryFile temporary(path);
  temporary.file().write(0, bytes);
  temporary.replace_target(sync);
}

}  // namespace quorvane
