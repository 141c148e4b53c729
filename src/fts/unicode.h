// The Unicode algorithms that the analyzer needs. All texts are UTF-8, and any thread may call these functions.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace quorvane::fts {

/// Normalises the text to NFKC and lower-cases each character without regard to its neighbours. Bytes that are not
/// UTF-8 become U+FFFD.
std::string normalize_and_lower(std::string_view);

/// Cuts the text at the default word boundaries of UAX #29. Every character belongs to one segment.
std::vector<std::string_view> word_segments(std::string_view);

/// Tells whether some character of the text is alphabetic or numeric.
bool has_letter_or_number(std::string_view);

}  // namespace quorvane::fts
