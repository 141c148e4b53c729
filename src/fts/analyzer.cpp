#include "fts/analyzer.h"

#include <algorithm>
#include <array>

#include "base/strings.h"
#include "fts/unicode.h"

namespace quorvane::fts {
namespace {

constexpr int64_t kMinTokenLength = 2;
constexpr size_t kMaxNgram = 3;
constexpr size_t kCjkCharacterBytes = 3;

constexpr std::pair<char32_t, char32_t> kCjkRanges[] = {
    {0x3040, 0x30FF},  // Hiragana and Katakana
    {0x31F0, 0x31FF},  // Katakana Phonetic Extensions
    {0x3400, 0x4DBF},  // CJK Unified Ideographs Extension A
    {0x4E00, 0x9FFF},  // CJK Unified Ideographs
    {0xAC00, 0xD7AF},  // Hangul Syllables
    {0xF900, 0xFAFF},  // CJK Compatibility Ideographs
};

/// For each ASCII character, its lower-case form, or 0 if it separates tokens.
constexpr auto kTokenCharacters = [] {
  std::array<char, 128> table{};
  for (char c = 0; c < 127; ++c)
    if (is_ascii_letter(c) || is_ascii_digit(c) || c == '_') table[c] = ascii_lower(c);
  return table;
}();

bool starts_with_cjk_char(std::string_view text) {
  const char32_t c = first_code_point(text);
  return c >= kCjkRanges[0].first &&
         std::ranges::any_of(kCjkRanges, [&](auto range) { return c >= range.first && c <= range.second; });
}

bool is_ascii(std::string_view text) {
  uint8_t bits = 0;
  for (char byte : text) bits |= byte;
  return bits < 0x80;
}

void tokenize_ascii(TermBuilder& builder, std::string_view text) {
  std::string lower(text);
  for (char& c : lower) c = kTokenCharacters[c];
  for (const char *start = lower.c_str(), *last = start + lower.size(); start < last;) {
    const std::string_view token(start);  // It ends at the next separator.
    if (std::ssize(token) >= kMinTokenLength) builder.add_token(token);
    start += token.size() + 1;
  }
}

void add_if_word(TermBuilder& builder, std::string_view segment) {
  if (character_count(segment) >= kMinTokenLength && has_letter_or_number(segment)) builder.add_token(segment);
}

void tokenize_segment(TermBuilder& builder, std::string_view segment) {
  // What stands between CJK characters is segmented again, since they may have been what held it together.
  auto add_words = [&](std::string_view part) {
    if (part.size() == segment.size()) return add_if_word(builder, part);
    if (part.empty()) return;
    for (std::string_view word : word_segments(part)) add_if_word(builder, word);
  };
  size_t start = 0;
  for (size_t at = 0; at < segment.size(); at = next_character(segment, at)) {
    if (!starts_with_cjk_char(segment.substr(at))) continue;
    add_words(segment.substr(start, at - start));
    builder.add_token(segment.substr(at, kCjkCharacterBytes));
    start = at + kCjkCharacterBytes;
  }
  add_words(segment.substr(start));
}

void add_ngrams(TermBuilder& builder, std::string_view text) {
  size_t run = 0;
  for (size_t at = 0; at < text.size(); at = next_character(text, at)) {
    run = starts_with_cjk_char(text.substr(at)) ? run + 1 : 0;
    for (size_t n = 2; n <= std::min(run, kMaxNgram); ++n)
      builder.add_ngram(text.substr(at - (n - 1) * kCjkCharacterBytes, n * kCjkCharacterBytes));
  }
}

void analyze_text(TermBuilder& builder, std::string_view text) {
  if (is_ascii(text)) return tokenize_ascii(builder, text);
  const std::string normal = normalize_and_lower(text);
  if (is_ascii(normal)) return tokenize_ascii(builder, normal);
  for (std::string_view segment : word_segments(normal)) tokenize_segment(builder, segment);
  add_ngrams(builder, normal);
}

}  // namespace

void analyze_row_document(TermBuilder& builder, DocId id, std::span<const std::string_view> columns) {
  for (std::string_view text : columns) {
    analyze_text(builder, text);
    builder.end_column();
  }
  builder.end_document(id);
}

AnalyzedText analyze_query_text(std::string_view text) {
  TermBuilder builder;
  analyze_row_document(builder, 0, {&text, 1});
  return std::move(builder).finish().analyzed_text(0);
}

bool is_ngram(std::string_view term) { return term.size() > kCjkCharacterBytes && starts_with_cjk_char(term); }

}  // namespace quorvane::fts
