// SQL variables. They belong to the calling thread and live as long as it does; their names ignore case.
#pragma once

#include <optional>
#include <string_view>

#include "data/value.h"

namespace quorvane {

std::optional<Value> lookup_session_variable(std::string_view name);
void set_session_variable(std::string_view name, Value);
void reset_session_variable(std::string_view name);

}  // namespace quorvane
