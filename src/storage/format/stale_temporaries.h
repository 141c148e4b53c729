// Clears away the half-written table files of processes that died.
#pragma once

#include "base/file.h"

namespace quorvane {

/// Removes the files "{table}.vrel.{process id}.{counter}.tmp" of a directory that are a minute old and that no writer
/// holds locked. It does what it can and reports nothing.
void remove_stale_temp_files(const Path& directory);

}  // namespace quorvane
