// Substring search with SIMD, for texts in which the needle is rare.
#pragma once

#include <cstddef>
#include <string_view>

namespace quorvane {

/// Returns the first position from `from` on where the needle begins, or npos. The needle is not empty.
size_t find_bytes(std::string_view text, std::string_view needle, size_t from);

}  // namespace quorvane
