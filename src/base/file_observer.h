// The hook with which tests watch everything that passes base/file.h, for example to simulate a power cut. Without an
// observer it costs one load.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/file.h"

namespace quorvane {

/// An operation that has succeeded.
struct FileEvent {
  enum class Kind { open, create, create_directory, write, resize, sync, rename, remove };

  Kind kind;
  const Path& path;
  uint64_t inode = 0;           // Identifies the file whatever it is called by now. 0 for rename and remove.
  uint64_t offset = 0;          // Where a write starts, or the size after a resize.
  std::string_view bytes = {};  // What was written, or the new path of a renamed file.
};

/// Any thread may call it, also several at once.
using FileObserver = void (*)(const FileEvent&);

/// Sets the one observer of the process, or none for null.
void observe_files(FileObserver);

}  // namespace quorvane
