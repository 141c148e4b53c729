#include "storage/format/stale_temporaries.h"

#include <re2/re2.h>

#include <algorithm>
#include <chrono>
#include <mutex>
#include <set>

#include "base/error.h"
#include "base/fork.h"

namespace quorvane {
namespace {

/// Recognises the temporaries of the files that a database consists of.
bool is_temporary(const std::string& name) {
  static const RE2& kForm =
      *new RE2(R"(.*\.(?:vrel(?:_[a-z]+)?(?:\.[a-z_]{3,})*|blob|idxcat|btidx|hashidx)\.\+?(\d+)\.\+?(\d+)\.tmp)");
  uint32_t process;
  uint64_t counter;
  return RE2::FullMatch(name, kForm, &process, &counter);
}

void remove_if_stale(const Path& path) try {
  using namespace std::chrono;
  File file(path, File::Mode::read);
  const auto age = system_clock::now().time_since_epoch() - nanoseconds(file.stamp().modified_nanoseconds);
  if (age >= minutes(1) && file.try_lock(LockMode::exclusive)) remove_file(path);
} catch (const Error&) {
  // Somebody else was faster, or it is not ours to remove.
}

}  // namespace

bool is_temporary_path(const Path& path) { return std::ranges::find(path, kTemporaryTablesFolder) != path.end(); }

void remove_stale_temp_files_once(const Path& directory) {
  struct Swept {
    std::mutex mutex;
    std::set<Path> directories;
  };
  static Swept* swept = [] {
    after_fork([] { swept = new Swept; });
    return new Swept;
  }();
  std::unique_lock guard(swept->mutex);
  if (!swept->directories.insert(directory).second) return;
  guard.unlock();
  remove_stale_temp_files(directory);
}

void remove_stale_temp_files(const Path& directory) try {
  for (const std::string& name : list_directory(directory)) {
    if (is_temporary(name)) remove_if_stale(directory / name);
    if (name == "indexes") remove_stale_temp_files(directory / name);
    if (name.ends_with(".blobs")) remove_stale_temp_files(directory / name / "objects");
  }
} catch (const Error&) {
  // What cannot be listed stays.
}

}  // namespace quorvane
