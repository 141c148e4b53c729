#include "files/input/text_values.h"

#include "data/text_column.h"

namespace quorvane {

std::string excerpt(std::string_view text) {
  constexpr size_t kLongest = 40;
  return text.size() <= kLongest ? std::string(text) : concat(text.substr(0, next_character(text, kLongest - 1)), "…");
}

std::optional<int64_t> find_invalid_utf8(const arrow::Array& array) {
  const TextColumn texts(array);
  // Checking all bytes at once is much faster, but would accept a character that begins in one text and ends in the
  // next.
  const int64_t end = texts.entry_start(texts.entry_count());
  bool is_valid = is_utf8(texts.all_entries());
  for (int64_t i = 0; i < texts.entry_count() && texts.entry_start(i) < end; ++i)
    is_valid &= starts_character(texts.bytes()[texts.entry_start(i)]);
  for (int64_t row = 0; !is_valid && row < texts.size(); ++row)
    if (!texts.is_null(row) && !is_utf8(texts[row])) return row;
  return std::nullopt;
}

}  // namespace quorvane
