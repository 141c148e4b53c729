#include "storage/format/stale_temporaries.h"

#include <re2/re2.h>

#include <chrono>

#include "base/error.h"

namespace quorvane {
namespace {

/// Recognises the temporaries of table files, of their side files, and of blob objects.
bool is_temporary(const std::string& name) {
  static const RE2& kForm = *new RE2(R"(.*\.(?:vrel(?:\.[a-z_]{3,})*|blob)\.\+?(\d+)\.\+?(\d+)\.tmp)");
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

void remove_stale_temp_files(const Path& directory) try {
  for (const std::string& name : list_directory(directory)) {
    if (is_temporary(name)) remove_if_stale(directory / name);
    if (name.ends_with(".blobs")) remove_stale_temp_files(directory / name / "objects");
  }
} catch (const Error&) {
  // What cannot be listed stays.
}

}  // namespace quorvane
