// The proleptic Gregorian calendar in UTC. A date is a count of days since 1970-01-01, a timestamp
// one of microseconds since that midnight.
#pragma once

#include <cstdint>
#include <optional>

namespace quorvane {

inline constexpr int64_t kMicrosPerSecond = 1'000'000;
inline constexpr int64_t kSecondsPerDay = 86'400;
inline constexpr int64_t kMicrosPerDay = kSecondsPerDay * kMicrosPerSecond;

/// 0000-01-01 and 9999-12-31, the range of dates that can be parsed from text.
inline constexpr int32_t kFirstTextDay = -719'528;
inline constexpr int32_t kLastTextDay = 2'932'896;

/// Divides by a positive number and rounds down, so that moments before 1970 fall on the right day.
constexpr int64_t divide_down(int64_t number, int64_t divisor) { return number / divisor - (number % divisor < 0); }

struct CivilDate {
  int32_t year, month, day;  // Months and days count from 1.
};

struct TimeOfDay {
  int32_t hour, minute, second, microsecond;
};

int32_t days_in_month(int32_t year, int32_t month);

CivilDate civil_from_days(int32_t days);

/// The date must be valid, and its year within five million of the present.
int32_t days_from_civil(CivilDate);

constexpr int32_t timestamp_to_date(int64_t micros) { return static_cast<int32_t>(divide_down(micros, kMicrosPerDay)); }

/// Returns the day's midnight, or nothing if it is beyond the range of timestamps.
std::optional<int64_t> date_to_timestamp(int32_t days);

TimeOfDay time_of_day(int64_t micros);

}  // namespace quorvane
