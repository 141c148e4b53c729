// The database that holds the temporary tables of one session: a folder "{process id}-{random}-{random}" below
// ".vrel_tmp". Its owner keeps the folder locked, so that others can tell it from the leftover of a killed process.
#pragma once

#include "storage/table/database.h"

namespace quorvane {

DatabasePtr create_temporary_database(const Database& root);

/// Drops the tables and removes the folder. A forked child leaves those of its parent alone.
void remove_temporary_database(Database&);

/// Removes the folders whose process has ended.
void remove_abandoned_temporary_databases(const Database& root);

}  // namespace quorvane
