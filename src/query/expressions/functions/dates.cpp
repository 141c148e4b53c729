// Functions of dates. They take and give text, in UTC; a text that is no date gives NULL, and so does a
// result outside the years 0 to 9999.

#include <algorithm>

#include "base/error.h"
#include "base/numbers.h"
#include "data/text.h"
#include "query/expressions/casts.h"
#include "query/expressions/functions/date_format.h"
#include "query/expressions/functions/function.h"

namespace quorvane {
namespace {

using std::optional;

constexpr size_t kYearLength = 4;
constexpr size_t kDateLength = 10;

/// Reads a timestamp as it is written or, failing that, a date with anything behind it. The year may be short.
optional<int64_t> read_moment(Text text) {
  if (optional<int64_t> micros = parse_local_timestamp(text)) return micros;
  if (size_t digits = text.find('-'); digits > 0 && digits < kYearLength)
    return read_moment(std::string(kYearLength - digits, '0').append(text));
  optional<int32_t> days = parse_iso_date(text.substr(0, kDateLength));
  return days ? date_to_timestamp(*days) : std::nullopt;
}

optional<int32_t> read_day(Text text) {
  optional<int64_t> micros = read_moment(text);
  return micros ? optional(timestamp_to_date(*micros)) : std::nullopt;
}

bool has_text(__int128 days) { return days >= kFirstTextDay && days <= kLastTextDay; }

enum class Field { year, month, day, hour, minute, second };

/// Reads the digits where the field stands in 2024-03-05 10:20:30, whatever is around them.
template <Field kField>
optional<int64_t> field_of_text(Text text) {
  constexpr size_t kEnd = 4 + 3 * static_cast<size_t>(kField), kStart = kField == Field::year ? 0 : kEnd - 2;
  if (text.size() < kEnd) return std::nullopt;
  unsigned number = 0, largest = 0;
  for (size_t i = kStart; i < kEnd; ++i) {
    unsigned digit = text[i] - '0';
    number = number * 10 + digit;
    largest = std::max(largest, digit);
  }
  if (largest <= 9) [[likely]]
    return number;
  if (optional<int64_t> with_sign = parse_number<int64_t>(text.substr(kStart, kEnd - kStart))) return *with_sign;
  return std::nullopt;
}

int64_t field_of_moment(Field field, int64_t micros) {
  if (field <= Field::day) {
    CivilDate date = civil_from_days(timestamp_to_date(micros));
    return field == Field::year ? date.year : field == Field::month ? date.month : date.day;
  }
  TimeOfDay time = time_of_day(micros);
  return field == Field::hour ? time.hour : field == Field::minute ? time.minute : time.second;
}

/// Extracts a field. Dates and timestamps are read directly instead of through their text. A date has no time of day.
template <Field kField>
BoundPtr bind_field(FunctionCall& call) {
  static const BindCall kOfText = rows<field_of_text<kField>>();
  BoundPtr value = call.argument(0);
  if (!is_temporal(value->kind())) return kOfText(call);
  if (value->kind() == Kind::date && kField > Field::day) return make_null(arrow::int64());
  return make_call(arrow::int64(), {convert(value, arrow::timestamp(arrow::TimeUnit::MICRO))},
                   row_kernel([](int64_t micros) { return field_of_moment(kField, micros); }));
}

int64_t seconds_of(Instant instant) { return divide_down(instant.time_since_epoch().count(), kMicrosPerSecond); }

optional<std::string> seconds_to_text(int64_t seconds) {
  if (!has_text(divide_down(seconds, kSecondsPerDay))) return std::nullopt;
  return timestamp_to_text(seconds * kMicrosPerSecond);
}

BindCall clock_text(size_t length) {
  return [length](FunctionCall& call) {
    return make_constant(Value::string(timestamp_to_text(seconds_of(call.now()) * kMicrosPerSecond).substr(0, length)));
  };
}

BoundPtr bind_unix_timestamp(FunctionCall& call) {
  static const BindCall kOfText = rows([](Text text) {
    optional<int64_t> micros = parse_timestamp_literal(text);
    if (!micros) micros = read_moment(text);
    return micros ? optional(divide_down(*micros, kMicrosPerSecond)) : std::nullopt;
  });
  return call.size() > 0 ? kOfText(call) : make_constant(Value::int64(seconds_of(call.now())));
}

Text date_part(Text text) {
  size_t end = std::min(text.size(), kDateLength);
  while (end > 0 && end < text.size() && !starts_character(text[end])) --end;
  return text.substr(0, end);
}

bool append_date_format(TextWriter& out, Text text, Text pattern) {
  optional<int64_t> micros = read_moment(text);
  if (micros) append_formatted(out, *micros, pattern);
  return micros.has_value();
}

template <int kDirection>
optional<std::string> add_days(Text text, int64_t count) {
  optional<int32_t> day = read_day(text);
  if (!day || !has_text(*day + __int128{count} * kDirection)) return std::nullopt;
  return date_to_text(*day + count * kDirection);
}

optional<int64_t> days_between(Text end_text, Text start_text) {
  optional<int32_t> end = read_day(end_text), start = read_day(start_text);
  return end && start ? optional<int64_t>(*end - *start) : std::nullopt;
}

int32_t month_number(CivilDate date) { return date.year * 12 + date.month - 1; }

optional<std::string> add_months(Text text, int64_t count) {
  optional<int32_t> day = read_day(text);
  if (!day) return std::nullopt;
  CivilDate date = civil_from_days(*day);
  __int128 months = __int128{count} + month_number(date);
  if (months < 0 || months > month_number(civil_from_days(kLastTextDay))) return std::nullopt;
  int32_t year = months / 12, month = months % 12 + 1;
  return date_to_text(days_from_civil({year, month, std::min(date.day, days_in_month(year, month))}));
}

BoundPtr bind_add_months(FunctionCall& call) {
  static const BindCall kAdd = rows<add_months>();
  if (!try_convert_to_text(call.arguments()[0]))
    throw Error{ErrorKind::invalid_data, "ADD_MONTHS requires a date string"};
  return kAdd(call);
}

optional<double> months_between(Text end_text, Text start_text) {
  optional<int32_t> end_day = read_day(end_text), start_day = read_day(start_text);
  if (!end_day || !start_day) return std::nullopt;
  CivilDate end = civil_from_days(*end_day), start = civil_from_days(*start_day);
  return (month_number(end) - month_number(start)) + (end.day - start.day) / 31.0;
}

}  // namespace

FunctionFamily date_functions() {
  constexpr Text kOne = "{} requires 1 argument", kTwo = "{} requires 2 arguments";
  constexpr Text kSome = "{} requires at least 1 argument", kString = "Date function requires string argument";
  constexpr Text kTwoForDays = "DATE_ADD/DATE_SUB requires 2 arguments";
  return {
      {{"YEAR"}, 1, kAnyNumber, kSome, kString, bind_field<Field::year>},
      {{"MONTH"}, 1, kAnyNumber, kSome, kString, bind_field<Field::month>},
      {{"DAY", "DAYOFMONTH"}, 1, kAnyNumber, kSome, kString, bind_field<Field::day>},
      {{"HOUR"}, 1, kAnyNumber, kSome, kString, bind_field<Field::hour>},
      {{"MINUTE"}, 1, kAnyNumber, kSome, kString, bind_field<Field::minute>},
      {{"SECOND"}, 1, kAnyNumber, kSome, kString, bind_field<Field::second>},
      {{"NOW", "CURRENT_TIMESTAMP"}, 0, kAnyNumber, "", "", clock_text(Text::npos)},
      {{"CURRENT_DATE"}, 0, kAnyNumber, "", "", clock_text(kDateLength)},
      {{"UNIX_TIMESTAMP"}, 0, kAnyNumber, "", "{} type error", bind_unix_timestamp},
      {{"TO_DATE"}, 1, 1, kOne, "{} requires string argument", rows<date_part>()},
      {{"FROM_UNIXTIME"}, 1, 1, kOne, "{} requires int argument", rows<seconds_to_text>()},
      {{"DATE_FORMAT"}, 2, 2, kTwo, "{} type error", rows<append_date_format>()},
      {{"DATE_ADD"}, 2, 2, kTwoForDays, "DATE_ADD type error", rows<add_days<1>>()},
      {{"DATE_SUB"}, 2, 2, kTwoForDays, "DATE_ADD type error", rows<add_days<-1>>()},
      {{"DATEDIFF"}, 2, 2, kTwo, "{} type error", rows<days_between>()},
      {{"ADD_MONTHS"}, 2, 2, kTwo, "{} requires an integer month count", bind_add_months},
      {{"MONTHS_BETWEEN"}, 2, 2, kTwo, "{} requires date strings", rows<months_between>()},
  };
}

}  // namespace quorvane
