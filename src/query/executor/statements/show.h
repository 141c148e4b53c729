// The lists behind SHOW TABLES and SHOW DATABASES.
#pragma once

#include <string>
#include <vector>

#include "storage/table/database.h"

namespace quorvane {

/// Returns the sorted names of the tables, with those whose file was merely copied into the folder.
std::vector<std::string> list_tables(Database&);

/// Returns the sorted names of the folders in the database's own that hold a database.
std::vector<std::string> list_database_folders(const Database&);

}  // namespace quorvane
