#include "query/expressions/like.h"

#include "base/error.h"
#include "base/find_bytes.h"
#include "data/text_column.h"
#include "query/expressions/casts.h"
#include "query/expressions/predicate.h"

namespace quorvane {
namespace {

constexpr size_t kNowhere = std::string_view::npos;

/// Searches the bytes of all rows as one text, which is many times faster than row by row.
void mark_rows_containing(const TextColumn& texts, std::string_view needle, uint64_t* bits) {
  const std::string_view bytes(texts.bytes(), texts.entry_start(texts.size()));
  for (int64_t row = 0; row < texts.size(); ++row) {
    size_t place = find_bytes(bytes, needle, texts.entry_start(row));
    if (place == kNowhere) return;
    while (static_cast<size_t>(texts.entry_start(row + 1)) <= place) ++row;
    if (place + needle.size() <= static_cast<size_t>(texts.entry_start(row + 1))) set_bit(bits, row);
  }
}

/// Returns the range of the texts that start with the prefix. UTF-8 has no byte 0xFF, so the last can be incremented.
Range<std::string> texts_starting_with(const std::string& prefix) {
  std::string beyond = prefix;
  ++beyond.back();
  return {Bound<std::string>{prefix}, Bound<std::string>{beyond, true}};
}

class Like final : public Predicate {
 public:
  Like(BoundPtr operand, std::string_view pattern, bool negated)
      : Predicate({std::move(operand)}, OnNull::fails, negated), matcher_(pattern) {}

 private:
  void test(const Arguments& arguments, uint64_t* bits) const override {
    const TextColumn texts(arguments[0]);
    if (matcher_.infix() && !texts.is_dictionary()) return mark_rows_containing(texts, *matcher_.infix(), bits);
    write_bits(bits, texts.size(), [&](size_t row) { return !texts.is_null(row) && matcher_.matches(texts[row]); });
  }

  std::optional<Accepted> accepted() const override {
    if (matcher_.whole()) return OneOf<std::string>{{*matcher_.whole()}};
    if (matcher_.prefix()) return texts_starting_with(*matcher_.prefix());
    return TextMatch{.matches = [matcher = matcher_](std::string_view text) { return matcher.matches(text); },
                     .literal = std::string(matcher_.longest_literal()),
                     .literal_suffices = matcher_.infix() != nullptr};
  }

  LikeMatcher matcher_;
};

}  // namespace

LikeMatcher::LikeMatcher(std::string_view pattern) {
  std::string_view inner = pattern;
  bool open_start = inner.starts_with('%');
  inner.remove_prefix(open_start);
  bool open_end = inner.ends_with('%');
  inner.remove_suffix(open_end);

  bool is_plain = inner.find_first_of("%_") == kNowhere;
  if (!is_plain && (open_start || inner.find('%') != kNowhere)) {
    add_tokens(pattern);
    return;
  }
  if (open_start) add_any_run();
  if (is_plain)
    add_literal(inner);
  else
    add_tokens(inner);
  if (open_end) add_any_run();
}

void LikeMatcher::add_tokens(std::string_view pattern) {
  for (size_t i = 0; i < pattern.size(); ++i) {
    if (pattern[i] == '%') {
      add_any_run();
    } else if (pattern[i] == '_') {
      tokens_.push_back({Token::any_character});
    } else {
      i += pattern[i] == '\\' && pattern.substr(i + 1, 1).find_first_of("%_\\") == 0;
      add_literal(pattern.substr(i, 1));
    }
  }
}

void LikeMatcher::add_literal(std::string_view text) {
  if (text.empty()) return;
  if (tokens_.empty() || tokens_.back().kind != Token::literal) tokens_.push_back({Token::literal});
  tokens_.back().text += text;
}

void LikeMatcher::add_any_run() {
  if (tokens_.empty() || tokens_.back().kind != Token::any_run) tokens_.push_back({Token::any_run});
}

const std::string* LikeMatcher::sole_literal(bool run_before, bool run_after) const {
  if (tokens_.size() != 1u + run_before + run_after || tokens_[run_before].kind != Token::literal) return nullptr;
  if (run_before && tokens_.front().kind != Token::any_run) return nullptr;
  if (run_after && tokens_.back().kind != Token::any_run) return nullptr;
  return &tokens_[run_before].text;
}

std::string_view LikeMatcher::longest_literal() const {
  std::string_view longest;
  for (const Token& token : tokens_)
    if (token.text.size() >= longest.size()) longest = token.text;
  return longest;
}

bool LikeMatcher::matches(std::string_view text) const {
  // After a mismatch, backtracking to the last `%` suffices: it can absorb whatever an earlier one could.
  size_t behind_run = kNowhere, run_end = 0;
  for (size_t next = 0, at = 0;;) {
    const Token* token = next < tokens_.size() ? &tokens_[next++] : nullptr;
    if (!token && at == text.size()) return true;
    if (token && token->kind == Token::any_character && at < text.size()) {
      at = next_character(text, at);
      continue;
    }
    if (token && token->kind == Token::literal && text.substr(at).starts_with(token->text)) {
      at += token->text.size();
      continue;
    }
    if (token && token->kind == Token::any_run) {
      if (next == tokens_.size()) return true;
      behind_run = next;
      run_end = at;
    } else {
      if (behind_run == kNowhere || run_end == text.size()) return false;
      run_end = next_character(text, run_end);
    }
    if (const Token& first = tokens_[behind_run]; first.kind == Token::literal) {
      if (behind_run + 1 == tokens_.size()) return text.substr(run_end).ends_with(first.text);
      if ((run_end = text.find(first.text, run_end)) == kNowhere) return false;
    }
    next = behind_run;
    at = run_end;
  }
}

BoundPtr make_like(BoundPtr operand, std::string_view pattern, bool negated) {
  operand = try_convert_to_text(std::move(operand));
  if (!operand) throw Error{ErrorKind::invalid_data, "LIKE requires string column"};
  return fold_constants(std::make_shared<Like>(std::move(operand), pattern, negated));
}

}  // namespace quorvane
