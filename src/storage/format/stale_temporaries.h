// Removes the half-written files of processes that crashed.
#pragma once

#include "base/file.h"

namespace quorvane {

/// The folder of a database that holds the temporary tables of its sessions.
inline constexpr std::string_view kTemporaryTablesFolder = ".vrel_tmp";

/// Tells whether a table or a database lies in that folder.
bool is_temporary_path(const Path&);

/// Removes those temporaries "{name}.{process id}.{counter}.tmp" of a directory's tables, side files, indexes, catalogs
/// and blobs that are a minute old and that no writer holds locked. It does what it can and reports nothing.
void remove_stale_temp_files(const Path& directory);

/// Does the same, but only the first time that this process asks for the directory.
void remove_stale_temp_files_once(const Path& directory);

}  // namespace quorvane
