// Translates a regular expression from the syntax that SQL accepts into that of RE2.
#pragma once

#include <string>
#include <string_view>

namespace quorvane {

struct TranslatedPattern {
  std::string text;
  std::string error;                   // Empty unless the translation refuses the pattern; RE2 finds all other faults.
  bool has_word_boundary = false;      // It holds \b or \B, for which RE2 knows only ASCII letters.
  bool may_name_ends_of_text = false;  // It starts with ^, holds \A or \z, or switches flags off.
};

/// Spells out \w, \d, \s and their opposites, which are only ASCII to RE2, and writes (?<name> as (?P<name>.
TranslatedPattern translate_pattern(std::string_view source);

/// Returns a pattern that RE2 has accepted in the syntax of ICU, with the same numbers for its groups.
std::string translate_pattern_for_icu(std::string_view source);

}  // namespace quorvane
