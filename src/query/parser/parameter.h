// The value of $1, $2, … in a statement. The parser takes it as a literal token.
#pragma once

#include <optional>
#include <string>

#include "data/value.h"

namespace quorvane::sql {

struct Parameter {
  Value value;
  /// The spelling of a number or a boolean that was sent as text, such as 007. It is used where the place of the
  /// parameter takes text.
  std::optional<std::string> text = {};
};

}  // namespace quorvane::sql
