// Functions of texts. Positions and lengths count characters, except in LOCATE, where they count bytes.
#include "query/expressions/functions/text.h"

#include <openssl/evp.h>
#include <unicode/utf8.h>

#include <algorithm>

#include "base/error.h"
#include "query/expressions/casts.h"
#include "query/expressions/functions/arrays.h"
#include "query/expressions/functions/function.h"
#include "query/expressions/functions/letter_case.h"

namespace quorvane {
namespace {

using std::optional;

Text first_characters(Text text, int64_t count) {
  if (count >= std::ssize(text)) return text;
  size_t end = 0;
  for (; count > 0 && end < text.size(); --count) end = next_character(text, end);
  return text.substr(0, end);
}

Text without_first_characters(Text text, int64_t count) { return text.substr(first_characters(text, count).size()); }

Text last_characters(Text text, int64_t count) {
  return without_first_characters(text, character_count(text) - std::max<int64_t>(count, 0));
}

Text substring(Text text, int64_t start, optional<int64_t> length) {
  Text rest = without_first_characters(text, std::max<int64_t>(start, 1) - 1);
  return length ? first_characters(rest, *length) : rest;
}

/// Checks all bytes of a block at once: if they are ASCII, the length of each row is its number of bytes.
ArrayPtr lengths(const Arguments& arguments) {
  const TextColumn texts(arguments[0]);
  uint8_t all_bits = 0;
  for (char byte : texts.is_dictionary() ? "" : texts.all_entries()) all_bits |= byte;
  bool is_ascii = !texts.is_dictionary() && all_bits < 0x80;
  return run_rows([is_ascii](Text text) { return is_ascii ? std::ssize(text) : character_count(text); }, arguments);
}

/// LENGTH has a node of its own, since a top k recognises it.
class Length final : public BoundExpr {
 public:
  explicit Length(BoundPtr text) : BoundExpr(arrow::int64(), {std::move(text)}) {}

 private:
  ArrayPtr compute(const Block& block) const override { return lengths(Arguments(*this, block)); }
};

BoundPtr bind_length(FunctionCall& call) {
  return fold_constants(std::make_shared<Length>(coerce_argument(call, 0, Parameter::text)));
}

void append_reversed(TextWriter& out, Text text) {
  char* end = out.extend(text.size()) + text.size();
  for (size_t start = 0, next; start < text.size(); start = next) {
    next = next_character(text, start);
    text.copy(end - next, next - start, start);
  }
}

bool append_character(TextWriter& out, int64_t number) {
  auto character = static_cast<uint32_t>(number);
  if (character > 0x10FFFF || U_IS_SURROGATE(character)) return false;
  char* bytes = out.extend(U8_LENGTH(character));
  int length = 0;
  U8_APPEND_UNSAFE(bytes, length, character);
  return true;
}

void append_repeated(TextWriter& out, Text text, int64_t times) {
  out.append_repeated(text, std::max<int64_t>(times, 0));
}

template <bool kOnTheLeft>
void append_padded(TextWriter& out, Text text, int64_t length, optional<Text> given_pad) {
  Text kept = first_characters(text, length), pad = given_pad.value_or(" ");
  int64_t missing = std::max<int64_t>(length, 0) - character_count(kept), pad_length = character_count(pad);
  if (!kOnTheLeft) out.append(kept);
  if (pad_length > 0) {
    out.append_repeated(pad, missing / pad_length);
    out.append(first_characters(pad, missing % pad_length));
  }
  if (kOnTheLeft) out.append(kept);
}

int64_t position_in_characters(Text text, Text wanted) {
  size_t found = text.find(wanted);
  return text.empty() || found == Text::npos ? 0 : character_count(text.substr(0, found)) + 1;
}

int64_t position_in_bytes(Text wanted, Text text, optional<int64_t> start) {
  size_t from = std::max<int64_t>(start.value_or(1), 1) - 1;
  while (from < text.size() && !starts_character(text[from])) ++from;
  size_t found = from < text.size() ? text.find(wanted, from) : Text::npos;
  return found == Text::npos ? 0 : found + 1;
}

void append_md5(TextWriter& out, Text bytes) {
  static const EVP_MD* const kMd5 = EVP_MD_fetch(nullptr, "MD5", "-fips");
  unsigned char digest[16];
  if (!kMd5 || !EVP_Digest(bytes.data(), bytes.size(), digest, nullptr, kMd5, nullptr))
    throw Error{ErrorKind::unsupported, "MD5 is not available in the OpenSSL of this system"};
  for (unsigned char byte : digest)
    for (int half : {byte / 16, byte % 16}) out.append("0123456789abcdef"[half]);
}

BoundPtr bind_md5(FunctionCall& call) {
  BoundPtr value = call.argument(0);
  if (value->kind() != Kind::bytes) value = convert(value, arrow::utf8());
  return make_call(arrow::utf8(), {value}, row_kernel(append_md5));
}

BindCall in_case(LetterCase wanted) {
  return bind_kernel({Parameter::text}, WrongType::is_error, arrow::utf8(),
                     [wanted](const Arguments& arguments) { return change_case(arguments, wanted); });
}

/// Makes a call whose operands are the texts of the values; `append_row` gets their cells.
BoundPtr make_text_of_texts(std::vector<BoundPtr> values,
                            void (*append_row)(TextWriter&, std::span<const Cells<optional<Text>>>, int64_t row)) {
  for (BoundPtr& value : values) value = convert(std::move(value), arrow::utf8());
  return make_call(arrow::utf8(), std::move(values), [append_row](const Arguments& arguments) {
    std::vector<Cells<optional<Text>>> texts;
    for (const ArrayPtr& array : arguments.arrays) texts.emplace_back(*array);
    TextWriter out = text_writer_for(arguments);
    for (int64_t row = 0; row < arguments.rows; ++row) {
      append_row(out, texts, row);
      out.end_cell();
    }
    return out.finish();
  });
}

BoundPtr bind_concat_ws(FunctionCall& call) {
  const std::vector<BoundPtr>& arguments = call.arguments();
  return make_joined(arguments[0], {arguments.begin() + 1, arguments.end()});
}

}  // namespace

void append_replaced(TextWriter& out, Text text, Text from, Text to) {
  if (from.empty()) {
    for (size_t start = 0, end; start < text.size(); start = end) {
      end = next_character(text, start);
      out.append(to);
      out.append(text.substr(start, end - start));
    }
    return out.append(to);
  }
  for (size_t found; (found = text.find(from)) != Text::npos; text.remove_prefix(found + from.size())) {
    out.append(text.substr(0, found));
    out.append(to);
  }
  out.append(text);
}

std::optional<int> measured_column(const BoundExpr& expression) {
  const bool is_length = dynamic_cast<const Length*>(&expression) && expression.operands()[0]->kind() == Kind::text;
  return is_length ? expression.operands()[0]->column() : std::nullopt;
}

BoundPtr make_concatenation(std::vector<BoundPtr> values) {
  return make_text_of_texts(std::move(values), [](TextWriter& out, auto texts, int64_t row) {
    for (const auto& cells : texts) out.append(cells[row].value_or(""));
  });
}

BoundPtr make_joined(BoundPtr separator, std::vector<BoundPtr> values) {
  values.insert(values.begin(), std::move(separator));
  return make_text_of_texts(std::move(values), [](TextWriter& out, auto texts, int64_t row) {
    Text between = texts[0][row].value_or(""), before = "";
    for (const auto& cells : texts.subspan(1)) {
      optional<Text> text = cells[row];
      if (!text) continue;
      out.append(std::exchange(before, between));
      append_replaced(out, *text, kElementSeparator, between);
    }
  });
}

FunctionFamily text_functions() {
  constexpr Text kOne = "{} requires 1 argument", kTwo = "{} requires 2 arguments", kThree = "{} requires 3 arguments";
  constexpr Text kString = "{} requires string argument", kStrings = "{} requires string arguments";
  constexpr Text kTypeError = "{} type error";
  // clang-format off
  return {
      {{"TRIM"}, 1, 1, "TRIM requires exactly 1 argument", kString, rows<trim>()},
      {{"LTRIM"}, 1, 1, kOne, kString, rows<trim_start>()},
      {{"RTRIM"}, 1, 1, kOne, kString, rows<trim_end>()},
      {{"UPPER", "UCASE"}, 1, 1, kOne, kString, in_case(LetterCase::upper)},
      {{"LOWER", "LCASE"}, 1, 1, kOne, kString, in_case(LetterCase::lower)},
      {{"INITCAP"}, 1, 1, kOne, kString, rows<append_capitalized>()},
      {{"REVERSE"}, 1, 1, kOne, kString, rows<append_reversed>()},
      {{"LENGTH", "LEN", "CHAR_LENGTH", "CHARACTER_LENGTH"}, 1, 1, "LENGTH requires 1 argument",
       "LENGTH requires string argument", bind_length},
      {{"ASCII"}, 1, 1, kOne, kString, rows([](Text text) -> int64_t { return first_code_point(text); })},
      {{"CHR", "CHAR"}, 1, 1, "CHR requires 1 argument", "CHR requires int argument", rows<append_character>()},
      {{"SPACE"}, 1, 1, kOne, "SPACE requires int argument",
       rows([](TextWriter& out, int64_t count) { append_repeated(out, " ", count); })},
      {{"MD5"}, 1, 1, kOne, "", bind_md5},
      {{"SUBSTR", "SUBSTRING"}, 2, 3, "SUBSTR requires 2 or 3 arguments", "SUBSTR type mismatch", rows<substring>()},
      {{"MID"}, 2, 3, "SUBSTR requires 2-3 arguments", "SUBSTR requires string and integer arguments", rows<substring>()},
      {{"LEFT"}, 2, 2, kTwo, kTypeError, rows<first_characters>()},
      {{"RIGHT"}, 2, 2, kTwo, kTypeError, rows<last_characters>()},
      {{"LPAD"}, 3, 3, kThree, kTypeError, rows<append_padded<true>>()},
      {{"RPAD"}, 3, 3, kThree, kTypeError, rows<append_padded<false>>()},
      {{"REPEAT"}, 2, 2, kTwo, kTypeError, rows<append_repeated>()},
      {{"INSTR"}, 2, 2, kTwo, kStrings, rows<position_in_characters>()},
      {{"LOCATE"}, 2, 3, "LOCATE requires 2 or 3 arguments", kStrings, rows<position_in_bytes>()},
      {{"REPLACE"}, 3, 3, kThree, kStrings,
       rows([](TextWriter& out, Text text, optional<Text> from, optional<Text> to) {
         append_replaced(out, text, from.value_or(""), to.value_or(""));
       })},
      {{"CONCAT"}, 0, kAnyNumber, "", "", [](FunctionCall& call) { return make_concatenation(call.arguments()); }},
      {{"CONCAT_WS"}, 2, kAnyNumber, "CONCAT_WS requires 2+ arguments", "", bind_concat_ws},
  };
  // clang-format on
}

}  // namespace quorvane
