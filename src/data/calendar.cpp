#include "data/calendar.h"

namespace quorvane {
namespace {

// The conversions count in eras of 400 years, which all have the same days, and begin each year with
// March, so that the leap day comes last.
constexpr int64_t kDaysPerEra = 146'097;
constexpr int64_t kDaysFromFirstEraTo1970 = 719'468;

constexpr int64_t days_before_year(int64_t year_of_era) {
  return year_of_era * 365 + year_of_era / 4 - year_of_era / 100;
}

constexpr int64_t days_before_month(int64_t months_since_march) { return (153 * months_since_march + 2) / 5; }

}  // namespace

int32_t days_in_month(int32_t year, int32_t month) {
  if (month == 2) return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0) ? 29 : 28;
  return month == 4 || month == 6 || month == 9 || month == 11 ? 30 : 31;
}

CivilDate civil_from_days(int32_t days) {
  const int64_t shifted = days + kDaysFromFirstEraTo1970;
  const int64_t era = divide_down(shifted, kDaysPerEra);
  const int64_t day_of_era = shifted - era * kDaysPerEra;
  const int64_t year_of_era = (day_of_era - day_of_era / 1460 + day_of_era / 36'524 - day_of_era / 146'096) / 365;
  const int64_t day_of_year = day_of_era - days_before_year(year_of_era);
  const int64_t months_since_march = (5 * day_of_year + 2) / 153;
  const int64_t month = (months_since_march + 2) % 12 + 1;
  return {static_cast<int32_t>(era * 400 + year_of_era + (month <= 2)), static_cast<int32_t>(month),
          static_cast<int32_t>(day_of_year - days_before_month(months_since_march) + 1)};
}

int32_t days_from_civil(CivilDate date) {
  const int64_t year = int64_t{date.year} - (date.month <= 2);
  const int64_t era = divide_down(year, 400);
  const int64_t day_of_era =
      days_before_year(year - era * 400) + days_before_month((date.month + 9) % 12) + date.day - 1;
  return static_cast<int32_t>(era * kDaysPerEra + day_of_era - kDaysFromFirstEraTo1970);
}

std::optional<int64_t> date_to_timestamp(int32_t days) {
  int64_t micros;
  if (__builtin_mul_overflow(days, kMicrosPerDay, &micros)) return std::nullopt;
  return micros;
}

TimeOfDay time_of_day(int64_t micros) {
  const int64_t since_midnight = (micros % kMicrosPerDay + kMicrosPerDay) % kMicrosPerDay;
  const auto seconds = static_cast<int32_t>(since_midnight / kMicrosPerSecond);
  return {seconds / 3600, seconds / 60 % 60, seconds % 60, static_cast<int32_t>(since_midnight % kMicrosPerSecond)};
}

}  // namespace quorvane
