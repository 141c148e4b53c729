// A cache of the parsed statements of repeated SQL texts, shared by all sessions and threads of the process.
#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "query/ast/statement.h"

namespace quorvane {

using StatementList = std::shared_ptr<const std::vector<sql::SqlStatement>>;

/// Returns what `parse_sql_statements` returns, and throws what it throws.
StatementList parsed_statements(std::string_view text);

}  // namespace quorvane
