// Functions of regular expressions. A pattern that doesn't compile is no error here.

#include "query/expressions/functions/function.h"
#include "query/expressions/pattern.h"

namespace quorvane {
namespace {

using std::optional;

// Each call gets its own slot, and so its own compiled patterns.

BoundPtr bind_like(FunctionCall& call) {
  ArrayPtr constant = call.argument(1)->constant();
  if (constant && is_text(*constant->type()) && constant->IsValid(0)) {
    std::string source{TextColumn(*constant)[0]};
    if (Pattern(source).error().empty())
      return make_pattern_test(coerce_argument(call, 0, Parameter::text), std::move(source), OnNull::unknown, false);
  }
  return rows([slot = PatternSlot()](Text text, Text source) mutable {
    Pattern& pattern = slot.compiled(source);
    return pattern.error().empty() ? optional(pattern.is_found_in(text)) : std::nullopt;
  })(call);
}

BoundPtr bind_replace(FunctionCall& call) {
  return rows(
      [slot = PatternSlot()](TextWriter& out, Text text, optional<Text> source, optional<Text> replacement) mutable {
        Pattern& pattern = slot.compiled(source.value_or(""));
        if (!pattern.error().empty()) return out.append(text);
        pattern.append_replaced(out, text, replacement.value_or(""));
      })(call);
}

BoundPtr bind_extract(FunctionCall& call) {
  return rows([slot = PatternSlot()](Text text, Text source, optional<int64_t> group) mutable {
    Pattern& pattern = slot.compiled(source);
    return pattern.error().empty() ? pattern.extract(text, group.value_or(0)) : std::nullopt;
  })(call);
}

}  // namespace

FunctionFamily regexp_functions() {
  return {
      {{"REGEXP_LIKE"}, 2, 2, "{} requires 2 arguments", "{} requires string arguments", bind_like},
      {{"REGEXP_REPLACE"}, 3, 3, "{} requires 3 arguments", "{} type error", bind_replace},
      {{"REGEXP_EXTRACT"}, 2, 3, "{} requires 2-3 arguments", "{} type error", bind_extract},
  };
}

}  // namespace quorvane
