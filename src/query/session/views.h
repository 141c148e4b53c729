// The views of a database: named queries in its file ".vrel_views.json", or in memory for a database without files.
// Names ignore letter case. The file is replaced as a whole under the catalog's lock, and is absent without views.
// Every call throws if the file is damaged, so that nothing is ever written over views that could not be read.
#pragma once

#include <string_view>

#include "base/error.h"
#include "query/ast/select.h"
#include "storage/table/database.h"

namespace quorvane {

/// Returns null if there is no such view. It parses the file only when that has changed.
sql::Node<sql::SelectStatement> find_view(Database&, std::string_view name);

/// Adds or replaces a view. Throws if a table has its name, or if it could not be read back.
void store_view(Database&, std::string_view name, sql::SelectStatement, CallContext&);

/// Does nothing if there is no such view.
void remove_view(Database&, std::string_view name, CallContext&);

/// Throws if a view has the name that a new table is to get. A damaged view file is ignored here.
void refuse_name_of_view(Database&, std::string_view name);

Error view_conflicts_with_table();

}  // namespace quorvane
