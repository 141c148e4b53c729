// The one exception of the system. Its text is what callers see, so it is part of the interface.
// Errors are caught only where the system meets another one; "this way does not apply" is no error
// but an empty std::optional.
#pragma once

#include <arrow/type_fwd.h>

#include <stdexcept>
#include <utility>

#include "base/strings.h"

namespace quorvane {

enum class ErrorKind {
  invalid_input,  // What the caller asked for is wrong.
  invalid_data,   // What a file holds is wrong.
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
  /// Joins the pieces as `concat` does: Error{ErrorKind::not_found, "Row not found: ", id}.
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
