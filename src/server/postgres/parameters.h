// The values that a client binds to $1, $2, …. They reach the parser as literal tokens and never become SQL text.
#pragma once

#include <span>
#include <vector>

#include "base/error.h"
#include "query/parser/parameter.h"
#include "server/postgres/messages.h"
#include "server/postgres/scanner.h"

namespace quorvane::postgres {

/// A value that cannot be read as its declared type. It has an error code of its own.
class ParameterError : public Error {
 public:
  template <class... Pieces>
  explicit ParameterError(const Pieces&... pieces) : Error(ErrorKind::invalid_input, pieces...) {}
};

/// Returns the highest n among the placeholders $n, or 0.
size_t max_bind_parameter_index(std::span<const ScannedStatement>);

/// Decodes the values that the statements refer to; the others are NULL. If several cannot be read, the ParameterError
/// is that of the last placeholder.
std::vector<sql::Parameter> decode_parameters(std::span<const ScannedStatement>, std::span<const Oid> declared_types,
                                              const Bind&);

/// Returns parameters with which a statement can be described before it is bound: NULL, or a stand-in where the grammar
/// takes only a number or only a string.
std::vector<sql::Parameter> stand_in_parameters(const ScannedStatement&);

}  // namespace quorvane::postgres
