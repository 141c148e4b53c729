#include "query/expressions/functions/date_format.h"

#include <algorithm>
#include <optional>

#include "base/error.h"
#include "data/calendar.h"

namespace quorvane {
namespace {

using std::string_view;

constexpr string_view kMonths[] = {"January", "February", "March",     "April",   "May",      "June",
                                   "July",    "August",   "September", "October", "November", "December"};
constexpr string_view kWeekdays[] = {"Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday", "Sunday"};

/// The specifiers that stand for other patterns.
constexpr std::pair<string_view, string_view> kShorthands[] = {
    {"c", "%a %b %e %T %Y"}, {"D", "%m/%d/%y"},    {"x", "%m/%d/%y"}, {"F", "%Y-%m-%d"},
    {"v", "%e-%b-%Y"},       {"r", "%I:%M:%S %p"}, {"R", "%H:%M"},    {"T", "%H:%M:%S"},
    {"X", "%H:%M:%S"},       {"h", "%b"},          {"f", "%9f"},      {".3f", ".%3f"},
    {".6f", ".%6f"},         {".9f", ".%9f"},      {"n", "\n"},       {"t", "\t"},
    {"z", "+0000"},          {"Z", "UTC"},
};

struct PaddedNumber {
  int64_t value;
  size_t width;
  char pad = '0';
};

int32_t day_of_year(int32_t days) { return days - days_from_civil({civil_from_days(days).year, 1, 1}); }

class Moment {
 public:
  explicit Moment(int64_t micros)
      : micros_(micros),
        days_(timestamp_to_date(micros)),
        weekday_(days_ + 3 - divide_down(days_ + 3, 7) * 7),
        date_(civil_from_days(days_)),
        time_(time_of_day(micros)) {}

  void append_to(TextWriter& out, string_view pattern) const {
    for (size_t percent; (percent = pattern.find('%')) != string_view::npos;) {
      out.append(pattern.substr(0, percent));
      pattern.remove_prefix(percent + 1);
      size_t letter = pattern.find_first_not_of("-_.0369");
      string_view specifier = pattern.substr(0, letter == string_view::npos ? letter : next_character(pattern, letter));
      if (!append_field(out, specifier))
        throw Error{ErrorKind::invalid_input, "DATE_FORMAT does not know the specifier '%", specifier, "'"};
      pattern.remove_prefix(specifier.size());
    }
    out.append(pattern);
  }

 private:
  bool append_field(TextWriter& out, string_view specifier) const {
    if (std::optional<PaddedNumber> field = padded_as_asked(specifier)) {
      std::string digits = std::to_string(field->value);
      out.append_repeated({&field->pad, 1}, field->width - std::min(field->width, digits.size()));
      out.append(digits);
    } else if (std::optional<string_view> text = word(specifier)) {
      out.append(*text);
    } else if (std::optional<string_view> pattern = shorthand(specifier)) {
      append_to(out, *pattern);
    } else {
      return false;
    }
    return true;
  }

  std::optional<PaddedNumber> padded_as_asked(string_view specifier) const {
    if (specifier == "3f") return PaddedNumber{time_.microsecond / 1000, 3};
    if (specifier == "6f") return PaddedNumber{time_.microsecond, 6};
    if (specifier == "9f") return PaddedNumber{time_.microsecond * 1000, 9};
    if (specifier.size() == 1) return number(specifier[0]);
    std::optional<PaddedNumber> field = specifier.size() == 2 ? number(specifier[1]) : std::nullopt;
    if (!field || specifier.find_first_of("-_0") != 0) return std::nullopt;
    return PaddedNumber{field->value, specifier[0] == '-' ? 0 : field->width, specifier[0] == '_' ? ' ' : '0'};
  }

  std::optional<PaddedNumber> number(char letter) const {
    int32_t thursday = days_ - weekday_ + 3;  // A week of ISO 8601 belongs to the year of its Thursday.
    int32_t days_since_sunday = (weekday_ + 1) % 7, hour_of_half = (time_.hour + 11) % 12 + 1;
    // clang-format off
    switch (letter) {
      case 'Y': return {{date_.year, 4}};
      case 'C': return {{date_.year / 100, 2}};
      case 'y': return {{date_.year % 100, 2}};
      case 'q': return {{(date_.month + 2) / 3, 1}};
      case 'm': return {{date_.month, 2}};
      case 'd': return {{date_.day, 2}};
      case 'e': return {{date_.day, 2, ' '}};
      case 'j': return {{day_of_year(days_) + 1, 3}};
      case 'w': return {{days_since_sunday, 1}};
      case 'u': return {{weekday_ + 1, 1}};
      case 'U': return {{(day_of_year(days_) + 7 - days_since_sunday) / 7, 2}};
      case 'W': return {{(day_of_year(days_) + 7 - weekday_) / 7, 2}};
      case 'V': return {{day_of_year(thursday) / 7 + 1, 2}};
      case 'G': return {{civil_from_days(thursday).year, 4}};
      case 'g': return {{civil_from_days(thursday).year % 100, 2}};
      case 'H': return {{time_.hour, 2}};
      case 'k': return {{time_.hour, 2, ' '}};
      case 'I': return {{hour_of_half, 2}};
      case 'l': return {{hour_of_half, 2, ' '}};
      case 'M': return {{time_.minute, 2}};
      case 'S': return {{time_.second, 2}};
      case 's': return {{divide_down(micros_, kMicrosPerSecond), 1}};
      default: return std::nullopt;
    }
    // clang-format on
  }

  std::optional<string_view> word(string_view specifier) const {
    if (specifier == "B") return kMonths[date_.month - 1];
    if (specifier == "b") return kMonths[date_.month - 1].substr(0, 3);
    if (specifier == "A") return kWeekdays[weekday_];
    if (specifier == "a") return kWeekdays[weekday_].substr(0, 3);
    if (specifier == "p") return time_.hour < 12 ? "AM" : "PM";
    if (specifier == "P") return time_.hour < 12 ? "am" : "pm";
    return specifier == "%" ? std::optional(specifier) : std::nullopt;
  }

  std::optional<string_view> shorthand(string_view specifier) const {
    if (specifier == ".f") return time_.microsecond == 0 ? "" : time_.microsecond % 1000 == 0 ? "%.3f" : "%.6f";
    auto found = std::ranges::find(kShorthands, specifier, &std::pair<string_view, string_view>::first);
    return found == std::end(kShorthands) ? std::nullopt : std::optional(found->second);
  }

  int64_t micros_;
  int32_t days_;
  int32_t weekday_;  // Monday is 0.
  CivilDate date_;
  TimeOfDay time_;
};

}  // namespace

void append_formatted(TextWriter& out, int64_t micros, string_view pattern) { Moment(micros).append_to(out, pattern); }

}  // namespace quorvane
