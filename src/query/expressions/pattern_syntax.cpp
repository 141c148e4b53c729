#include "query/expressions/pattern_syntax.h"

#include <unicode/uniset.h>

#include <array>
#include <charconv>

#include "base/strings.h"

namespace quorvane {
namespace {

constexpr int kDeepestGroup = 250;
constexpr std::string_view kClassLetters = "wWdDsS";

std::string escaped(UChar32 character) {
  char digits[8];
  return concat("\\x{", std::string_view(digits, std::to_chars(digits, std::end(digits), character, 16).ptr), '}');
}

/// Returns the characters of an ICU set as ranges for the inside of a class.
std::string ranges_of(const char* set) {
  UErrorCode status = U_ZERO_ERROR;
  const icu::UnicodeSet characters(set, status);
  std::string ranges;
  for (int i = 0; i < characters.getRangeCount(); ++i)
    ranges += concat(escaped(characters.getRangeStart(i)), '-', escaped(characters.getRangeEnd(i)));
  return ranges;
}

const std::string& ranges_of_class(char letter) {
  static const std::array<std::string, kClassLetters.size()> kRanges = {
      ranges_of("[[:Alphabetic:][:M:][:Nd:][:Pc:][:Join_Control:]]"),
      ranges_of("[^[:Alphabetic:][:M:][:Nd:][:Pc:][:Join_Control:]]"),
      ranges_of("[:Nd:]"),
      ranges_of("[:^Nd:]"),
      ranges_of("[:White_Space:]"),
      ranges_of("[:^White_Space:]"),
  };
  return kRanges[kClassLetters.find(letter)];
}

bool is_one_of(char character, std::string_view characters) { return characters.find(character) != characters.npos; }

enum class Engine { re2, icu };

class Translator {
 public:
  Translator(std::string_view source, Engine engine) : rest_(source), for_icu_(engine == Engine::icu) {}

  TranslatedPattern run() && {
    out_.may_name_ends_of_text = rest_.starts_with('^');
    while (!rest_.empty()) {
      if (rest_[0] == '\\')
        escape(false);
      else if (rest_[0] == '[')
        character_class();
      else if (rest_[0] == '(')
        open_group();
      else if (for_icu_ && is_one_of(rest_[0], "^${}]"))
        anchor_or_brace_for_icu();
      else
        depth_ -= copy(1) == ")";
    }
    return std::move(out_);
  }

 private:
  std::string_view skip(size_t bytes) {
    std::string_view skipped = rest_.substr(0, bytes);
    rest_.remove_prefix(skipped.size());
    return skipped;
  }

  std::string_view copy(size_t bytes) {
    out_.text += rest_.substr(0, bytes);
    return skip(bytes);
  }

  void replace(size_t bytes, std::string_view text) {
    skip(bytes);
    out_.text += text;
  }

  void copy_through(std::string_view end) { copy(std::min(rest_.find(end), rest_.size()) + end.size()); }

  /// ICU repeats only groups, not anchors. Its $ also matches before a last line break, and it refuses stray braces.
  void anchor_or_brace_for_icu() {
    const size_t count_end = rest_.find_first_not_of("0123456789,", 1);
    const bool is_count =
        rest_[0] == '{' && count_end < rest_.size() && rest_[count_end] == '}' && is_ascii_digit(rest_[1]);
    if (is_count) return void(copy(count_end + 1));
    if (rest_[0] == '^') return replace(1, "(?:^)");
    if (rest_[0] == '$') return replace(1, is_multi_line_ ? "(?:$)" : "(?:\\z)");
    replace(1, concat('\\', rest_[0]));
  }

  void escape(bool in_class) {
    char letter = rest_.size() > 1 ? rest_[1] : '\\';
    if (is_one_of(letter, kClassLetters)) {
      return replace(2, in_class ? ranges_of_class(letter) : concat('[', ranges_of_class(letter), ']'));
    }
    if (for_icu_ && (letter == 'p' || letter == 'P') && rest_.size() > 2 && rest_[2] != '{')
      return replace(3, concat('\\', letter, '{', rest_[2], '}'));
    if (for_icu_ && is_one_of(letter, "bBAz")) return replace(2, concat("(?:\\", letter, ')'));
    if (for_icu_ && rest_.substr(1).find('{') == 1 && is_one_of(letter, "pPx")) return copy_through("}");
    out_.has_word_boundary |= letter == 'b' || letter == 'B';
    if (letter == 'Q') return copy_through("\\E");
    if (letter == 'C') out_.error = "invalid escape sequence: \\C";  // It would match a part of a character.
    out_.may_name_ends_of_text |= letter == 'A' || letter == 'z';
    copy(2);
  }

  void character_class() {
    copy(rest_.starts_with("[^") ? 2 : 1);
    if (rest_.starts_with(']') || rest_.starts_with('-')) replace(1, concat('\\', rest_[0]));
    while (!rest_.empty() && rest_[0] != ']') {
      if (rest_[0] == '\\')
        escape(true);
      else if (rest_.starts_with("[:") && rest_.find(":]") != std::string_view::npos)
        copy_through(":]");
      else if (for_icu_ && is_one_of(rest_[0], "[&:${}^"))
        replace(1, concat('\\', rest_[0]));  // They are set syntax to ICU.
      else
        copy(1);
    }
    copy(1);
  }

  void open_group() {
    if (++depth_ > kDeepestGroup) out_.error = concat("groups are nested more than ", kDeepestGroup, " deep");
    if (!rest_.starts_with("(?")) return void(copy(1));
    if (for_icu_ && (rest_.starts_with("(?<") || rest_.starts_with("(?P<"))) return replace(rest_.find('>') + 1, "(");
    copy(2);
    if (rest_.starts_with('<') && !rest_.starts_with("<=") && !rest_.starts_with("<!")) out_.text += 'P';
    std::string_view flags = rest_.substr(0, rest_.find_first_of(":)<"));
    out_.may_name_ends_of_text |= flags.find('-') != std::string_view::npos;
    if (size_t m = flags.find('m'); m != std::string_view::npos) is_multi_line_ = m < flags.find('-');
  }

  std::string_view rest_;
  const bool for_icu_;
  bool is_multi_line_ = false;
  int depth_ = 0;
  TranslatedPattern out_;
};

}  // namespace

TranslatedPattern translate_pattern(std::string_view source) { return Translator(source, Engine::re2).run(); }

std::string translate_pattern_for_icu(std::string_view source) { return Translator(source, Engine::icu).run().text; }

}  // namespace quorvane
