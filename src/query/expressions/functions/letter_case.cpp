#include "query/expressions/functions/letter_case.h"

#include <unicode/bytestream.h>
#include <unicode/casemap.h>
#include <unicode/uchar.h>

#include "base/error.h"

namespace quorvane {
namespace {

/// Maps the ASCII letters, and tells whether all bytes were ASCII.
QUORVANE_HOT_LOOP bool map_ascii(const char* from, size_t size, LetterCase wanted, char* __restrict to) {
  const uint8_t first_letter = wanted == LetterCase::upper ? 'a' : 'A';
  uint8_t all = 0;
  for (size_t i = 0; i < size; ++i) {
    all |= from[i];
    to[i] = from[i] ^ (static_cast<uint8_t>(from[i] - first_letter) < 26 ? 0x20 : 0);
  }
  return all < 0x80;
}

void append_in_case(TextWriter& out, Text text, LetterCase wanted) {
  if (map_ascii(text.data(), text.size(), wanted, out.extend(text.size()))) return;
  out.shorten(text.size());
  std::string mapped;
  icu::StringByteSink<std::string> sink(&mapped);
  UErrorCode status = U_ZERO_ERROR;
  const icu::StringPiece source(text.data(), text.size());
  if (wanted == LetterCase::upper)
    icu::CaseMap::utf8ToUpper("", 0, source, sink, nullptr, status);
  else
    icu::CaseMap::utf8ToLower("", 0, source, sink, nullptr, status);
  if (U_FAILURE(status))
    throw Error{ErrorKind::invalid_data, "Cannot change the case of a text: ", u_errorName(status)};
  out.append(mapped);
}

/// Maps all rows as one text and keeps their lengths. Returns null unless all is ASCII.
ArrayPtr change_case_of_ascii(const Arguments& arguments, LetterCase wanted) {
  const auto& texts = static_cast<const arrow::StringArray&>(arguments[0]);
  Text all = TextColumn(texts).all_entries();
  BufferPtr bytes = allocate_buffer(all.size());
  if (!map_ascii(all.data(), all.size(), wanted, bytes->mutable_data_as<char>())) return nullptr;
  BufferPtr offsets = allocate_buffer((texts.length() + 1) * sizeof(int32_t));
  const int32_t* from = texts.raw_value_offsets();
  std::transform(from, from + texts.length() + 1, offsets->mutable_data_as<int32_t>(),
                 [first = from[0]](int32_t offset) { return offset - first; });
  return std::make_shared<arrow::StringArray>(texts.length(), offsets, bytes, valid_in_all(arguments).buffer());
}

bool is_part_of_word(UChar32 character) {
  return u_isUAlphabetic(character) || (U_GET_GC_MASK(character) & U_GC_N_MASK);
}

}  // namespace

ArrayPtr change_case(const Arguments& arguments, LetterCase wanted) {
  if (arguments[0].type_id() == arrow::Type::STRING)
    if (ArrayPtr mapped = change_case_of_ascii(arguments, wanted)) return mapped;
  return run_rows([wanted](TextWriter& out, Text text) { append_in_case(out, text, wanted); }, arguments);
}

void append_capitalized(TextWriter& out, Text text) {
  bool inside_word = false;
  for (size_t start = 0, end; start < text.size(); start = end) {
    end = next_character(text, start);
    Text character = text.substr(start, end - start);
    bool is_part = is_part_of_word(first_code_point(character));
    if (is_part)
      append_in_case(out, character, inside_word ? LetterCase::lower : LetterCase::upper);
    else
      out.append(character);
    inside_word = is_part;
  }
}

}  // namespace quorvane
