// Parsing and formatting of dates, timestamps, vectors and cells.
//
//   date        2024-03-05
//   timestamp   2024-03-05 10:20:30, followed by .123456 if there is a fraction
//   vector      [1,2.5,-3]
//
// Dates and timestamps are read from the same texts: a date, alone or followed by a blank or "T" and
// 10:20, 10:20:30 or 10:20:30.123456789. A time may end in a zone: Z, +02, +0230 or -02:30. Digits beyond
// microseconds are dropped. Nothing is trimmed, and any other text gives nothing.
#pragma once

#include <arrow/type_fwd.h>

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "data/calendar.h"
#include "data/value.h"

namespace quorvane {

/// Reads a date without a time.
std::optional<int32_t> parse_iso_date(std::string_view);

/// Reads the day as it is written, and drops time and zone.
std::optional<int32_t> parse_date_literal(std::string_view);
/// Reads a point in time, in UTC.
std::optional<int64_t> parse_timestamp_literal(std::string_view);

/// Reads day and time as they are written, and drops the zone.
std::optional<int64_t> parse_local_timestamp(std::string_view);

/// These parse a value for a column: a text as above, or an integer as the raw number, up to the year 9999.
std::optional<int32_t> parse_date_days(std::string_view);
std::optional<int64_t> parse_timestamp_micros(std::string_view);

/// These format any value; a year outside 0 to 9999 gets a sign.
std::string date_to_text(int32_t days);
std::string timestamp_to_text(int64_t micros);

/// Reads numbers in brackets, with any white space around them. "[]" is a vector of no numbers.
std::optional<std::vector<float>> parse_vector_literal(std::string_view);

/// Reads what stands between the brackets, and throws invalid_input at the first element that is not a number.
std::vector<float> parse_vector_elements(std::string_view);

std::string vector_to_text(std::span<const float>);

/// Returns what `value_to_text` does, but dates, timestamps and vectors in the forms above.
std::string cell_to_text(const Value&);

/// Returns `cell_to_text` of a cell of any type and encoding; NULL gives the empty text.
std::string array_value_to_string(const arrow::Array&, int64_t row);

}  // namespace quorvane
