#include "data/text.h"

#include <doctest/doctest.h>

#include <chrono>
#include <limits>

namespace quorvane {
namespace {

TEST_CASE("the calendar agrees with the standard library's, and its text reads back") {
  for (int32_t days = kFirstTextDay; days <= kLastTextDay; days += days > -30'000 && days < 50'000 ? 1 : 97) {
    const std::chrono::year_month_day expected{std::chrono::sys_days{std::chrono::days{days}}};
    const CivilDate date = civil_from_days(days);
    REQUIRE((std::chrono::year{date.year} / date.month / date.day == expected));
    REQUIRE(parse_iso_date(date_to_text(days)) == days);
  }
  CHECK(date_to_text(kFirstTextDay - 1) == "-0001-12-31");
  CHECK(date_to_text(kLastTextDay + 1) == "+10000-01-01");
  CHECK(date_to_text(std::numeric_limits<int32_t>::max()) == "+5881580-07-11");
  CHECK(timestamp_to_text(std::numeric_limits<int64_t>::min()) == "-290308-12-21 19:59:05.224192");
}

TEST_CASE("a timestamp is read from its forms and from nothing else") {
  const std::pair<const char*, const char*> forms[] = {
      {"2024-02-29", "2024-02-29 00:00:00"},
      {"2024-3-5T9:20", "2024-03-05 09:20:00"},
      {"1969-12-31 23:59:59.05", "1969-12-31 23:59:59.050000"},
      {"2024-03-05 10:20:30.123456789", "2024-03-05 10:20:30.123456"},
  };
  for (const auto& [text, written] : forms) {
    CHECK(timestamp_to_text(parse_timestamp_literal(text).value()) == written);
    CHECK(date_to_text(parse_date_literal(text).value()) == std::string(written, 10));
  }
  for (const char* junk : {"", "+", "24-03-05", "2023-02-29", "2024-13-01", "2024-04-31", " 2024-03-05", "2024-03-05 ",
                           "2024-03-05x", "2024-03-05 10", "2024-03-05 24:00", "2024-03-05 10:60", "2024-03-05 10:20.5",
                           "2024-03-05 10:20:30.", "2024-03-05 10:20:30+2", "99999999999999999999"}) {
    CAPTURE(junk);
    CHECK_FALSE(parse_timestamp_micros(junk));
    CHECK_FALSE(parse_date_days(junk));
  }
  CHECK_FALSE(parse_iso_date("2024-03-05 10:20"));
}

TEST_CASE("digits alone are the raw number, up to the year 9999") {
  CHECK(parse_date_days("-5") == -5);
  CHECK_FALSE(parse_date_days("20240229"));
  CHECK(parse_timestamp_micros("253402300799999999") == parse_timestamp_literal("9999-12-31 23:59:59.999999"));
  CHECK_FALSE(parse_timestamp_micros("253402300800000000"));
  CHECK_FALSE(parse_date_literal("5"));
}

TEST_CASE("vectors") {
  CHECK(cell_to_text(Value::fixed_list(parse_vector_literal(" [1.0, 0.1 ,-3e2] ").value())) == "[1,0.1,-300]");
  CHECK(vector_to_text(parse_vector_literal("[  ]").value()) == "[]");
  for (const char* junk : {"", "[", "]", "1,2", "[1,,2]", "[1,]", "[1 2]", "[1]x"})
    CHECK_FALSE(parse_vector_literal(junk));
  CHECK_THROWS_WITH(parse_vector_elements("1, x "), "Invalid float in vector literal:  x ");
}

}  // namespace
}  // namespace quorvane
