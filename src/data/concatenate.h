// Parallel concatenation of arrays with a single copy: the sizes are summed first, then each part is copied straight
// to its final position.
//
// Parts of text or bytes may come in any encoding, dictionaries too. The result is plain, and has
// the Large form of its type from 2 GiB on.
#pragma once

#include <span>

#include "base/arrow.h"
#include "base/call_context.h"

namespace quorvane {

/// Returns the rows of all parts, in order. `type` is their plain type.
ArrayPtr concatenate(const TypePtr& type, std::span<const ArrayPtr> parts, CallContext&);

/// Concatenates every column; the fields of the result are those of `schema`.
BatchPtr concatenate(const ArrowSchemaPtr& schema, std::span<const BatchPtr> parts, CallContext&);

}  // namespace quorvane
