// The names of the module whose features are still to come. They have their signatures and raise NotImplementedError.
#pragma once

#include "python/methods.h"

namespace quorvane::python {

/// Returns the methods of `VrelStorage` for importing files and full-text search.
std::vector<Callable> missing_methods();

}  // namespace quorvane::python
