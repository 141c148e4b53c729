// The only exception class of the system. Callers see its message, so messages are part of the interface.
// Errors are caught at the boundaries to other systems. A code path that does not apply to its input returns an empty
// std::optional instead of throwing.
#pragma once

#include <arrow/type_fwd.h>

#include <stdexcept>
#include <utility>

#include "base/strings.h"

namespace quorvane {

enum class ErrorKind {
  invalid_input,  // The caller's request is wrong.
  invalid_data,   // A file is corrupt or malformed.
  constraint,     // A change would break a constraint of its table.
  not_found,
  already_exists,
  permission_denied,
  would_block,  // A lock was not free in time.
  unsupported,
  out_of_memory,
  interrupted,
  io,  // The operating system refused for another reason.
  other,
};

class Error : public std::runtime_error {
 public:
  /// Joins the arguments as `concat` does: Error{ErrorKind::not_found, "Row not found: ", id}.
  template <class... Pieces>
  explicit Error(ErrorKind kind, const Pieces&... pieces) : std::runtime_error(concat(pieces...)), kind_(kind) {}

  ErrorKind kind() const { return kind_; }

 private:
  ErrorKind kind_;
};

/// Throws the failure of an Arrow call as an Error.
void check(const arrow::Status&);

/// Returns the value of an Arrow call, or throws its failure as an Error.
template <class T>
T take(arrow::Result<T> result) {
  if (!result.ok()) check(result.status());
  return std::move(result).ValueUnsafe();
}

}  // namespace quorvane
