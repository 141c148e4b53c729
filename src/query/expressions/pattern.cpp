#include "query/expressions/pattern.h"

#include <re2/re2.h>

#include <mutex>

#include "base/error.h"
#include "base/numbers.h"
#include "data/text_column.h"
#include "query/expressions/backtracking_pattern.h"
#include "query/expressions/casts.h"
#include "query/expressions/pattern_syntax.h"

namespace quorvane {
namespace {

constexpr int64_t kMostBytesOfPattern = 32 << 20;

/// Searching rows as the lines of one text pays off from this many rows on, and while the copy fits in the cache.
constexpr int64_t kFewestLines = 64;
constexpr size_t kMostBytesOfLines = 1 << 20;

std::unique_ptr<RE2> compile(const std::string& pattern, bool for_lines) {
  RE2::Options options;
  options.set_log_errors(false);
  options.set_max_mem(kMostBytesOfPattern);
  options.set_never_nl(for_lines);
  return std::make_unique<RE2>(for_lines ? "(?m)" + pattern : pattern, options);
}

std::string_view view_of(re2::StringPiece piece) { return {piece.data(), piece.size()}; }

class PatternTest final : public Predicate {
 public:
  PatternTest(BoundPtr text, std::string pattern, OnNull on_null, bool negated)
      : Predicate({std::move(text)}, on_null, negated), pattern_(std::move(pattern)) {}

 private:
  void test(const Arguments& arguments, uint64_t* bits) const override {
    PatternSlot(slot_).compiled(pattern_).mark_rows(TextColumn(arguments[0]), bits);
  }

  std::string pattern_;
  PatternSlot slot_;
};

}  // namespace

Pattern::Pattern(std::string_view source) : source_(source) {
  TranslatedPattern translated = translate_pattern(source);
  error_ = std::move(translated.error);
  if (!error_.empty()) return;
  has_word_boundary_ = translated.has_word_boundary;
  works_on_lines_ = !translated.may_name_ends_of_text;
  compiled_ = compile(translated.text, false);
  if (compiled_->error_code() == RE2::ErrorPatternTooLarge)
    error_ = concat("Compiled regex exceeds size limit of ", kMostBytesOfPattern, " bytes.");
  else if (!compiled_->ok())
    error_ = concat("Invalid regular expression '", source,
                    "': ", compiled_->error().substr(0, compiled_->error().find(':')));
}

Pattern::~Pattern() = default;

bool Pattern::needs_backtracking(std::string_view text) const {
  return has_word_boundary_ && std::ranges::any_of(text, [](char byte) { return byte & 0x80; });
}

bool Pattern::is_found_in(std::string_view text) { return find(text, 0, 0, needs_backtracking(text)); }

bool Pattern::find(std::string_view text, size_t from, int groups, bool backtracks) {
  groups_.resize(groups);
  if (!backtracks) return compiled_->Match(text, from, text.size(), RE2::UNANCHORED, groups_.data(), groups);
  if (!backtracking_) backtracking_ = std::make_unique<BacktrackingPattern>(source_);
  std::vector<std::string_view> found(groups);
  if (!backtracking_->find(text, from, found)) return false;
  std::ranges::copy(found, groups_.begin());
  return true;
}

void Pattern::mark_rows(const TextColumn& texts, uint64_t* bits) {
  if (mark_rows_as_lines(texts, bits)) return;
  write_bits(bits, texts.size(), [&](size_t row) { return !texts.is_null(row) && is_found_in(texts[row]); });
}

/// Searches the rows as the lines of one text, because starting a search costs more than scanning a short text.
/// Returns false if that could change the result or would not pay off.
bool Pattern::mark_rows_as_lines(const TextColumn& texts, uint64_t* bits) {
  if (!works_on_lines_ || texts.is_dictionary() || texts.size() < kFewestLines) return false;
  std::string_view bytes = texts.all_entries();
  if (bytes.size() > kMostBytesOfLines || bytes.find('\n') != std::string_view::npos) return false;
  if (needs_backtracking(bytes)) return false;
  if (!compiled_for_lines_) compiled_for_lines_ = compile(compiled_->pattern(), true);
  if (!compiled_for_lines_->ok()) return false;

  lines_.resize(bytes.size() + texts.size());
  char* out = lines_.data();
  for (int64_t row = 0; row < texts.size(); ++row) {
    out = copy_text(texts.entry(row), bytes.end(), out, lines_.data() + lines_.size());
    *out++ = '\n';
  }
  auto line_start = [&](int64_t row) { return texts.entry_start(row) - texts.entry_start(0) + row; };
  re2::StringPiece lines(lines_.data(), lines_.size() - 1), match;
  for (int64_t row = 0; row < texts.size(); ++row) {
    if (!compiled_for_lines_->Match(lines, line_start(row), lines.size(), RE2::UNANCHORED, &match, 1)) break;
    while (line_start(row + 1) <= match.data() - lines.data()) ++row;
    set_bit(bits, row);
  }
  return true;
}

std::optional<std::string_view> Pattern::extract(std::string_view text, int64_t group) {
  if (group < 0 || group > compiled_->NumberOfCapturingGroups()) return std::nullopt;
  if (!find(text, 0, group + 1, needs_backtracking(text)) || !groups_[group].data()) return std::nullopt;
  return view_of(groups_[group]);
}

void Pattern::append_replaced(TextWriter& out, std::string_view text, std::string_view replacement) {
  int groups = 1 + (replacement.find('$') == std::string_view::npos ? 0 : compiled_->NumberOfCapturingGroups());
  std::optional<size_t> last_end;
  const bool backtracks = needs_backtracking(text);
  for (size_t from = 0; find(text, from, groups, backtracks);) {
    size_t start = groups_[0].data() - text.data(), end = start + groups_[0].size();
    // An empty match doesn't count right behind another one, nor between the bytes of a character.
    if (end != last_end && (end == text.size() || starts_character(text[end]))) {
      out.append(text.substr(last_end.value_or(0), start - last_end.value_or(0)));
      append_expanded(out, replacement);
      last_end = end;
    }
    if (end == text.size()) break;
    from = end > start ? end : next_character(text, end);
  }
  out.append(text.substr(last_end.value_or(0)));
}

void Pattern::append_expanded(TextWriter& out, std::string_view replacement) const {
  constexpr size_t kNowhere = std::string_view::npos;
  for (size_t dollar; (dollar = replacement.find('$')) != kNowhere;) {
    out.append(replacement.substr(0, dollar));
    replacement.remove_prefix(dollar + 1);
    size_t digits = std::min(replacement.find_first_not_of("0123456789"), replacement.size());
    size_t brace = replacement.starts_with('{') ? replacement.find('}') : kNowhere;
    if (digits > 0) {
      out.append(group_named(replacement.substr(0, digits)));
      replacement.remove_prefix(digits);
    } else if (brace != kNowhere) {
      out.append(group_named(replacement.substr(1, brace - 1)));
      replacement.remove_prefix(brace + 1);
    } else {
      out.append('$');
      replacement.remove_prefix(replacement.starts_with('$'));
    }
  }
  out.append(replacement);
}

/// Returns the text of the group with this number or name, or the empty text if there is no such group.
std::string_view Pattern::group_named(std::string_view name) const {
  if (std::optional<uint64_t> number = parse_number<uint64_t>(name))
    return *number < groups_.size() ? view_of(groups_[*number]) : "";
  auto named = compiled_->NamedCapturingGroups().find(std::string(name));
  return named == compiled_->NamedCapturingGroups().end() ? "" : view_of(groups_[named->second]);
}

struct PatternSlot::Spare {
  std::mutex mutex;
  std::vector<std::unique_ptr<Pattern>> patterns;  // Guarded by mutex.
};

PatternSlot::PatternSlot() : spare_(std::make_shared<Spare>()) {}

PatternSlot::~PatternSlot() {
  if (!held_) return;
  std::lock_guard lock(spare_->mutex);
  spare_->patterns.push_back(std::move(held_));
}

Pattern& PatternSlot::compiled(std::string_view source) {
  if (!held_) {
    std::lock_guard lock(spare_->mutex);
    if (!spare_->patterns.empty()) {
      held_ = std::move(spare_->patterns.back());
      spare_->patterns.pop_back();
    }
  }
  if (!held_ || held_->source() != source) held_ = std::make_unique<Pattern>(source);
  return *held_;
}

BoundPtr make_pattern_test(BoundPtr text, std::string pattern, OnNull on_null, bool negated) {
  return fold_constants(std::make_shared<PatternTest>(std::move(text), std::move(pattern), on_null, negated));
}

BoundPtr make_regexp(BoundPtr operand, std::string_view written, bool negated) {
  std::string pattern;
  for (char character : written) pattern += character == '*' ? ".*" : std::string(1, character);
  if (Pattern tried(pattern); !tried.error().empty()) throw Error{ErrorKind::invalid_input, tried.error()};
  operand = try_convert_to_text(std::move(operand));
  if (!operand) throw Error{ErrorKind::invalid_data, "REGEXP requires string column"};
  return make_pattern_test(std::move(operand), std::move(pattern), OnNull::fails, negated);
}

}  // namespace quorvane
