// The errors of full-text search, which say by their prefix where they come from.
#pragma once

#include "base/error.h"

namespace quorvane::fts {

/// Returns the error for a malformed query or a damaged file.
template <class... Pieces>
Error index_error(const Pieces&... pieces) {
  return Error{ErrorKind::invalid_data, "VrelFTS index error: ", pieces...};
}

inline bool is_fts_error(const Error& error) { return std::string_view(error.what()).starts_with("VrelFTS "); }

/// Runs `body`, and marks the failures of its system calls as those of the full-text index.
template <class Body>
decltype(auto) with_io_errors(Body&& body) {
  try {
    return body();
  } catch (const Error& error) {
    const ErrorKind kind = error.kind();
    if (kind != ErrorKind::io && kind != ErrorKind::permission_denied && kind != ErrorKind::not_found &&
        kind != ErrorKind::already_exists)
      throw;
    throw Error{kind, "VrelFTS I/O error: ", error.what()};
  }
}

/// Runs a step whose failure does no harm.
template <class Step>
void ignoring_errors(Step&& step) try {
  step();
} catch (const Error&) {
}

}  // namespace quorvane::fts
