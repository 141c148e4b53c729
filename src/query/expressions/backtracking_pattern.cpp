#include "query/expressions/backtracking_pattern.h"

#include <unicode/regex.h>

#include "base/error.h"
#include "query/expressions/pattern_syntax.h"

namespace quorvane {
namespace {

/// ICU counts in units of 10,000 steps. A search may take 10 million steps, and 100 more for each byte.
int32_t step_limit(std::string_view text) { return static_cast<int32_t>(1000 + text.size() / 100); }

}  // namespace

struct BacktrackingPattern::Matcher {
  UErrorCode status = U_ZERO_ERROR;
  icu::RegexMatcher regex;
  icu::LocalUTextPointer text;

  explicit Matcher(const std::string& pattern)
      : regex(icu::UnicodeString::fromUTF8(pattern), UREGEX_UNIX_LINES, status) {}
};

BacktrackingPattern::BacktrackingPattern(std::string_view source)
    : source_(source), matcher_(std::make_unique<Matcher>(translate_pattern_for_icu(source))) {
  if (U_FAILURE(matcher_->status))
    throw Error{ErrorKind::invalid_input,
                "The regular expression '",
                source,
                "' cannot be matched against text that is not ASCII (",
                u_errorName(matcher_->status),
                "): write it without \\b"};
}

BacktrackingPattern::~BacktrackingPattern() = default;

bool BacktrackingPattern::find(std::string_view text, size_t from, std::span<std::string_view> groups) {
  UErrorCode status = U_ZERO_ERROR;
  icu::RegexMatcher& regex = matcher_->regex;
  matcher_->text.adoptInstead(utext_openUTF8(matcher_->text.orphan(), text.data(), std::ssize(text), &status));
  regex.reset(matcher_->text.getAlias());
  regex.setTimeLimit(step_limit(text), status);
  const bool found = regex.find(static_cast<int64_t>(from), status);
  if (U_FAILURE(status))
    throw Error{ErrorKind::invalid_input, "The regular expression '", source_,
                "' takes too many steps on text that is not ASCII: avoid nested repetitions, or write it without \\b"};
  for (int32_t group = 0; found && group < std::ssize(groups); ++group) {
    const int64_t start = regex.start64(group, status);
    groups[group] = start < 0 ? std::string_view() : text.substr(start, regex.end64(group, status) - start);
  }
  return found;
}

}  // namespace quorvane
