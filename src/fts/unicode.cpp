#include "fts/unicode.h"

#include <unicode/normalizer2.h>
#include <unicode/rbbi.h>
#include <unicode/uchar.h>
#include <unicode/utext.h>

#include "base/lazy.h"
#include "fts/errors.h"

namespace quorvane::fts {
namespace {

/// The rules WB3 to WB999 of UAX #29. ICU's own word iterator is tailored: it looks up Thai and CJK words in
/// dictionaries and treats ":" and "@" differently, and stored terms must not depend on that.
constexpr char16_t kWordRules[] =
    uR"(
!!chain;
!!quoted_literals_only;
$Newline = [\p{WB=CR}\p{WB=LF}\p{WB=Newline}];
$X       = [\p{WB=Extend}\p{WB=Format}\p{WB=ZWJ}];
$Letter  = [\p{WB=ALetter}\p{WB=Hebrew_Letter}];
$Hebrew  = [\p{WB=Hebrew_Letter}];
$Number  = [\p{WB=Numeric}];
$Kana    = [\p{WB=Katakana}];
$Joiner  = [\p{WB=ExtendNumLet}];
$Flag    = [\p{WB=Regional_Indicator}];
[\p{WB=CR}] [\p{WB=LF}];
[\p{WB=ZWJ}] [\p{Extended_Pictographic}];
[\p{WB=WSegSpace}] [\p{WB=WSegSpace}];
[^$Newline] $X*;
[$Letter $Number] $X* [$Letter $Number];
$Letter $X* [\p{WB=MidLetter}\p{WB=MidNumLet}\p{WB=Single_Quote}] $X* $Letter;
$Hebrew $X* [\p{WB=Single_Quote}];
$Hebrew $X* [\p{WB=Double_Quote}] $X* $Hebrew;
$Number $X* [\p{WB=MidNum}\p{WB=MidNumLet}\p{WB=Single_Quote}] $X* $Number;
$Kana $X* $Kana;
[$Letter $Number $Kana $Joiner] $X* $Joiner;
$Joiner $X* [$Letter $Number $Kana];
^$Flag $X* $Flag;
.;
)";

void check_status(UErrorCode status) {
  if (U_FAILURE(status)) throw index_error("cannot analyse text: ", u_errorName(status));
}

/// Compiling the rules takes milliseconds, so it happens once, and each thread works with a copy.
icu::BreakIterator& word_iterator() {
  static const Lazy<icu::RuleBasedBreakIterator> compiled;
  thread_local const std::unique_ptr<icu::BreakIterator> iterator(compiled
                                                                      .get([] {
                                                                        UParseError place;
                                                                        UErrorCode status = U_ZERO_ERROR;
                                                                        icu::RuleBasedBreakIterator rules(
                                                                            kWordRules, place, status);
                                                                        check_status(status);
                                                                        return rules;
                                                                      })
                                                                      .clone());
  return *iterator;
}

}  // namespace

std::string normalize_and_lower(std::string_view text) {
  // Lower-casing can make a text half as long again, and ICU counts in 32 bits.
  if (text.size() > INT32_MAX / 2) check_status(U_INPUT_TOO_LONG_ERROR);
  UErrorCode status = U_ZERO_ERROR;
  const icu::Normalizer2* nfkc = icu::Normalizer2::getNFKCInstance(status);
  check_status(status);
  const icu::UnicodeString normal = nfkc->normalize(icu::UnicodeString::fromUTF8(text), status);
  check_status(status);

  constexpr UChar32 kCapitalIWithDot = 0x130, kCombiningDotAbove = 0x307;
  icu::UnicodeString lower(normal.length(), 0, 0);
  for (int32_t i = 0; i < normal.length();) {
    const UChar32 character = normal.char32At(i);
    i += U16_LENGTH(character);
    lower.append(u_tolower(character));
    // This is the only character whose full lower-case mapping differs from its simple one in every context.
    if (character == kCapitalIWithDot) lower.append(kCombiningDotAbove);
  }
  std::string bytes;
  lower.toUTF8String(bytes);
  return bytes;
}

std::vector<std::string_view> word_segments(std::string_view text) {
  UErrorCode status = U_ZERO_ERROR;
  const icu::LocalUTextPointer view(utext_openUTF8(nullptr, text.data(), text.size(), &status));
  icu::BreakIterator& boundaries = word_iterator();
  boundaries.setText(view.getAlias(), status);
  check_status(status);
  std::vector<std::string_view> segments;
  for (int32_t start = 0, end; (end = boundaries.next()) != icu::BreakIterator::DONE; start = end)
    segments.push_back(text.substr(start, end - start));
  return segments;
}

bool has_letter_or_number(std::string_view text) {
  for (size_t at = 0; at < text.size(); at = next_character(text, at)) {
    const UChar32 character = first_code_point(text.substr(at));
    if (u_isUAlphabetic(character) || (U_GET_GC_MASK(character) & U_GC_N_MASK)) return true;
  }
  return false;
}

}  // namespace quorvane::fts
