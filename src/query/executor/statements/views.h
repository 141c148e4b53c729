// Replaces the names of views by their queries.
#pragma once

#include "query/ast/select.h"
#include "query/session/session.h"

namespace quorvane {

/// Returns the query with each view that it reads as a derived table, so that it keeps them as they are now.
sql::SelectStatement with_views_copied_in(const sql::SelectStatement&, const Session&);

}  // namespace quorvane
