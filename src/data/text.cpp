#include "data/text.h"

#include <arrow/array.h>

#include <charconv>
#include <cstring>

#include "base/assert.h"
#include "base/error.h"
#include "base/numbers.h"
#include "base/strings.h"
#include "data/cell.h"

namespace quorvane {
namespace {

// Each `take_` function reads from the front of the text and removes what it has read.

bool take_character(std::string_view& text, char character) {
  if (!text.starts_with(character)) return false;
  text.remove_prefix(1);
  return true;
}

/// Returns -1 if there are too few digits.
int32_t take_digits(std::string_view& text, size_t fewest, size_t most) {
  int32_t number = 0;
  size_t count = 0;
  while (count < most && count < text.size() && is_ascii_digit(text[count]))
    number = number * 10 + (text[count++] - '0');
  text.remove_prefix(count);
  return count < fewest ? -1 : number;
}

std::optional<int32_t> take_date(std::string_view& text) {
  const int32_t year = take_digits(text, 4, 4);
  const int32_t month = take_character(text, '-') ? take_digits(text, 1, 2) : -1;
  const int32_t day = take_character(text, '-') ? take_digits(text, 1, 2) : -1;
  if (year < 0 || month < 1 || month > 12 || day < 1 || day > days_in_month(year, month)) return std::nullopt;
  return days_from_civil({year, month, day});
}

/// Returns the microseconds that the digits after a point stand for, or -1 if there are none.
int32_t take_fraction(std::string_view& text) {
  const size_t before = text.size();
  int32_t nanoseconds = take_digits(text, 1, 9);
  if (nanoseconds < 0) return -1;
  for (size_t digits = before - text.size(); digits < 9; ++digits) nanoseconds *= 10;
  return nanoseconds / 1000;
}

std::optional<int64_t> take_time(std::string_view& text) {
  const int32_t hour = take_digits(text, 1, 2);
  const int32_t minute = take_character(text, ':') ? take_digits(text, 2, 2) : -1;
  const bool has_seconds = take_character(text, ':');
  const int32_t second = has_seconds ? take_digits(text, 2, 2) : 0;
  const int32_t fraction = has_seconds && take_character(text, '.') ? take_fraction(text) : 0;
  if (std::min({hour, minute, second, fraction}) < 0 || hour > 23 || minute > 59 || second > 59) return std::nullopt;
  return (hour * 3600 + minute * 60 + second) * kMicrosPerSecond + fraction;
}

/// Returns the microseconds by which a zone is ahead of UTC: 0 for "Z" and for none.
std::optional<int64_t> take_zone(std::string_view& text) {
  const int sign = take_character(text, '+') ? 1 : take_character(text, '-') ? -1 : 0;
  if (sign == 0) {
    take_character(text, 'Z');
    return 0;
  }
  const int32_t hours = take_digits(text, 2, 2);
  const int32_t minutes = take_character(text, ':') || !text.empty() ? take_digits(text, 2, 2) : 0;
  if (hours < 0 || hours > 23 || minutes < 0 || minutes > 59) return std::nullopt;
  return sign * (hours * 60 + minutes) * 60 * kMicrosPerSecond;
}

struct ZonedTimestamp {
  int64_t as_written;
  int64_t offset;
};

std::optional<ZonedTimestamp> parse_zoned_timestamp(std::string_view text) {
  const auto days = take_date(text);
  const bool has_time = take_character(text, ' ') || take_character(text, 'T');
  const auto time = has_time ? take_time(text) : 0;
  const auto offset = has_time ? take_zone(text) : 0;
  if (!days || !time || !offset || !text.empty()) return std::nullopt;
  return ZonedTimestamp{*days * kMicrosPerDay + *time, *offset};
}

std::optional<int64_t> parse_integer_between(std::string_view text, int64_t lowest, int64_t highest) {
  const auto number = parse_number<int64_t>(text);
  return number && *number >= lowest && *number <= highest ? number : std::nullopt;
}

void append_padded(std::string& text, int32_t number, ptrdiff_t width) {
  char digits[10];
  char* end = std::to_chars(digits, std::end(digits), number).ptr;
  text.append(std::max<ptrdiff_t>(width - (end - digits), 0), '0').append(digits, end);
}

/// Appends the numbers of a list, and returns the first element that is not a number.
std::optional<std::string_view> read_elements(std::string_view list, std::vector<float>& elements) {
  do {
    const std::string_view piece = list.substr(0, list.find(','));
    const auto element = parse_number<float>(trim(piece));
    if (!element) return piece;
    elements.push_back(*element);
    list.remove_prefix(piece.size());
  } while (take_character(list, ','));
  return std::nullopt;
}

std::string packed_vector_to_text(std::string_view bytes) {
  std::vector<float> elements(bytes.size() / sizeof(float));
  if (!elements.empty()) std::memcpy(elements.data(), bytes.data(), elements.size() * sizeof(float));
  return vector_to_text(elements);
}

}  // namespace

std::optional<int32_t> parse_iso_date(std::string_view text) {
  const auto days = take_date(text);
  return text.empty() ? days : std::nullopt;
}

std::optional<int32_t> parse_date_literal(std::string_view text) {
  const auto micros = parse_local_timestamp(text);
  if (!micros) return std::nullopt;
  return timestamp_to_date(*micros);
}

std::optional<int64_t> parse_timestamp_literal(std::string_view text) {
  const auto read = parse_zoned_timestamp(text);
  return read ? std::optional(read->as_written - read->offset) : std::nullopt;
}

std::optional<int64_t> parse_local_timestamp(std::string_view text) {
  const auto read = parse_zoned_timestamp(text);
  return read ? std::optional(read->as_written) : std::nullopt;
}

std::optional<int32_t> parse_date_days(std::string_view text) {
  if (const auto days = parse_date_literal(text)) return days;
  return parse_integer_between(text, kFirstTextDay, kLastTextDay);
}

std::optional<int64_t> parse_timestamp_micros(std::string_view text) {
  if (const auto micros = parse_timestamp_literal(text)) return micros;
  return parse_integer_between(text, kFirstTextDay * kMicrosPerDay, (kLastTextDay + 1) * kMicrosPerDay - 1);
}

std::string date_to_text(int32_t days) {
  const CivilDate date = civil_from_days(days);
  std::string text = date.year < 0 ? "-" : date.year > 9999 ? "+" : "";
  append_padded(text, std::abs(date.year), 4);
  append_padded(text += '-', date.month, 2);
  append_padded(text += '-', date.day, 2);
  return text;
}

std::string timestamp_to_text(int64_t micros) {
  const TimeOfDay time = time_of_day(micros);
  std::string text = date_to_text(timestamp_to_date(micros));
  append_padded(text += ' ', time.hour, 2);
  append_padded(text += ':', time.minute, 2);
  append_padded(text += ':', time.second, 2);
  if (time.microsecond != 0) append_padded(text += '.', time.microsecond, 6);
  return text;
}

std::optional<std::vector<float>> parse_vector_literal(std::string_view text) {
  text = trim(text);
  if (!take_character(text, '[') || !text.ends_with(']')) return std::nullopt;
  const std::string_view list = trim(text.substr(0, text.size() - 1));
  std::vector<float> elements;
  if (!list.empty() && read_elements(list, elements)) return std::nullopt;
  return elements;
}

std::vector<float> parse_vector_elements(std::string_view list) {
  std::vector<float> elements;
  if (const auto junk = read_elements(list, elements)) {
    throw Error{ErrorKind::invalid_input, "Invalid float in vector literal: ", *junk};
  }
  return elements;
}

std::string vector_to_text(std::span<const float> elements) {
  std::string text = "[";
  for (const float element : elements) {
    if (text.size() > 1) text += ',';
    text += number_to_text(element);
  }
  return text + ']';
}

std::string cell_to_text(const Value& value) {
  switch (value.kind()) {
    case ValueKind::date:
      return date_to_text(static_cast<int32_t>(value.as_int64()));
    case ValueKind::timestamp:
      return timestamp_to_text(value.as_int64());
    case ValueKind::fixed_list:
      return packed_vector_to_text(value.as_bytes());
    case ValueKind::null:
    case ValueKind::boolean:
    case ValueKind::int8:
    case ValueKind::int16:
    case ValueKind::int32:
    case ValueKind::int64:
    case ValueKind::uint8:
    case ValueKind::uint16:
    case ValueKind::uint32:
    case ValueKind::uint64:
    case ValueKind::float32:
    case ValueKind::float64:
    case ValueKind::string:
    case ValueKind::binary:
    case ValueKind::blob:
    case ValueKind::json:
    case ValueKind::array:
      return value_to_text(value);
  }
  unreachable();
}

std::string array_value_to_string(const arrow::Array& array, int64_t row) {
  const Value value = value_from_array(array, row);
  return value.is_null() ? "" : cell_to_text(value);
}

}  // namespace quorvane
