#pragma once

#include "base/file.h"

namespace quorvane {

/// An empty directory that is removed with all that it holds.
struct ScratchDirectory {
  ScratchDirectory() { std::filesystem::create_directory(path); }
  ~ScratchDirectory() { std::filesystem::remove_all(path); }

  Path path = unique_temp_file_name(std::filesystem::temp_directory_path() / "quorvane");
};

}  // namespace quorvane
