// GET_JSON_OBJECT for several paths at once.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "base/arrow.h"
#include "base/call_context.h"

namespace quorvane {

/// Returns for each path what GET_JSON_OBJECT gives, and parses each of the texts only once.
std::vector<ArrayPtr> find_json_members(const arrow::Array& documents, std::span<const std::string> paths,
                                        CallContext&);

}  // namespace quorvane
