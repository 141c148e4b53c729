// JSON functions that scan and write text without building a tree. They barely validate: malformed input gives an
// unspecified result, never an error. Escapes in strings are left as they are.

#include <algorithm>
#include <cmath>

#include "base/numbers.h"
#include "base/strings.h"
#include "query/expressions/branches.h"
#include "query/expressions/casts.h"
#include "query/expressions/functions/function.h"
#include "query/expressions/functions/json_scanner.h"
#include "query/expressions/functions/text.h"

namespace quorvane {
namespace {

using std::optional;

bool is_enclosed(Text text, char open, char close) {
  return text.size() >= 2 && text.front() == open && text.back() == close;
}

/// `trim` with a fast path, since nearly all values begin and end with a visible ASCII character.
Text trimmed(Text text) {
  auto is_visible = [](char c) { return c > ' ' && c < 0x7F; };
  return !text.empty() && is_visible(text.front()) && is_visible(text.back()) ? text : trim(text);
}

optional<Text> without_quotes(optional<Text> value) {
  if (!value) return std::nullopt;
  Text text = trimmed(*value);
  return is_enclosed(text, '"', '"') ? text.substr(1, text.size() - 2) : text;
}

optional<Text> member_of(Text value, Text name) {
  value = trimmed(value);
  return value.starts_with('{') ? without_quotes(JsonScanner(value).member(name)) : std::nullopt;
}

optional<Text> element_of(Text value, uint64_t index) {
  value = trimmed(value);
  if (!value.starts_with('[')) return std::nullopt;
  JsonScanner scanner(value);
  optional<Text> element = scanner.next_element();
  for (; element && index > 0; --index) element = scanner.next_element();
  return without_quotes(element);
}

/// Follows paths like $.a.b[1]. A path is parsed only when it differs from the previous one.
class JsonPath {
 public:
  optional<Text> follow(Text json, Text path) {
    if (path != text_) read(path);
    optional<Text> value = trimmed(json);
    for (const Step& step : steps_) {
      if (value && !step.name.empty()) value = member_of(*value, step.name);
      if (value && step.index) value = element_of(*value, *step.index);
    }
    return value;
  }

 private:
  struct Step {
    Text name;
    optional<uint64_t> index;  // An index that is not a number is ignored.
  };

  void read(Text path) {
    text_ = path;
    steps_.clear();
    path = trim(path);
    for (size_t start = path.find_first_not_of('$'), end; start < path.size(); start = end + 1) {
      end = std::min(path.find('.', start), path.size());
      Text segment = path.substr(start, end - start);
      size_t bracket = segment.find('[');
      Text index = bracket == Text::npos ? "" : segment.substr(bracket + 1);
      steps_.push_back(
          {segment.substr(0, bracket), parse_number<uint64_t>(index.substr(0, index.find_last_not_of(']') + 1))});
    }
  }

  Text text_;
  std::vector<Step> steps_;
};

int64_t count_elements(Text value) {
  value = trimmed(value);
  if (!value.starts_with('[')) return 0;
  int64_t count = 0;
  for (JsonScanner scanner(value); scanner.next_element();) ++count;
  return count;
}

bool looks_valid(Text json) {
  json = trimmed(json);
  return is_enclosed(json, '"', '"') || is_enclosed(json, '[', ']') || is_enclosed(json, '{', '}') || json == "true" ||
         json == "false" || json == "null" || parse_number<double>(json);
}

Text type_of(optional<Text> given) {
  Text json = trimmed(given.value_or(""));
  if (json.starts_with('{')) return "OBJECT";
  if (json.starts_with('[')) return "ARRAY";
  if (json.starts_with('"')) return "STRING";
  if (json == "true" || json == "false") return "BOOLEAN";
  if (!parse_number<double>(json)) return "NULL";
  return json.find('.') == Text::npos ? "INTEGER" : "REAL";
}

void append_json_string(TextWriter& out, Text text) {
  constexpr Text kSpecial = "\"\\\b\f\n\r\t", kLetters = "\"\\bfnrt", kDigits = "0123456789abcdef";
  out.append('"');
  for (unsigned char c : text) {
    if (c >= ' ' && c != '"' && c != '\\')
      out.append(c);
    else if (size_t special = kSpecial.find(c); special != Text::npos)
      out.append(concat('\\', kLetters[special]));
    else
      out.append(concat("\\u00", kDigits[c / 16], kDigits[c % 16]));
  }
  out.append('"');
}

BoundPtr text_constant(Text text) { return make_constant(Value::string(std::string(text))); }

BoundPtr text_or_null(BoundPtr value) { return make_coalesce({std::move(value), text_constant("null")}); }

BoundPtr json_string(BoundPtr value) {
  return make_call(arrow::utf8(), {convert(std::move(value), arrow::utf8())}, row_kernel(append_json_string));
}

BoundPtr json_value(BoundPtr value) {
  if (value->kind() == Kind::floating)
    value = make_call(value->type(), {value},
                      row_kernel([](double x) { return std::isfinite(x) ? optional(x) : std::nullopt; }));
  bool is_bare = is_number(value->kind()) || value->kind() == Kind::boolean;
  return text_or_null(is_bare ? std::move(value) : json_string(std::move(value)));
}

BoundPtr bind_array(FunctionCall& call) {
  std::vector<BoundPtr> parts{text_constant("[")};
  for (const BoundPtr& value : call.arguments()) {
    if (parts.size() > 1) parts.push_back(text_constant(","));
    parts.push_back(json_value(value));
  }
  parts.push_back(text_constant("]"));
  return make_concatenation(std::move(parts));
}

BoundPtr bind_object(FunctionCall& call) {
  if (call.size() % 2) call.refuse_count();
  std::vector<BoundPtr> parts{text_constant("{")};
  for (size_t i = 0; i < call.arguments().size(); i += 2) {
    if (i > 0) parts.push_back(text_constant(","));
    parts.insert(parts.end(),
                 {json_string(text_or_null(call.argument(i))), text_constant(":"), json_value(call.argument(i + 1))});
  }
  parts.push_back(text_constant("}"));
  return make_concatenation(std::move(parts));
}

}  // namespace

FunctionFamily json_text_functions() {
  auto extract = [walk = JsonPath()](Text json, Text path) mutable { return walk.follow(json, path); };
  auto length = [walk = JsonPath()](Text json, optional<Text> path) mutable {
    return count_elements(walk.follow(json, path.value_or("")).value_or(""));
  };
  constexpr WrongType kEmpty = WrongType::is_empty_text;
  constexpr Text kTwoToExtract = "JSON_EXTRACT requires 2 arguments (json, path)";
  return {
      {{"JSON_EXTRACT", "JSON_VALUE"}, 2, 2, kTwoToExtract, "", rows(extract, kEmpty)},
      {{"JSON_ARRAY_LENGTH"}, 1, kAnyNumber, "{} requires at least 1 argument", "", rows(length, kEmpty)},
      {{"JSON_VALID"}, 1, 1, "{} requires 1 argument", "", rows<looks_valid>(kEmpty)},
      {{"JSON_TYPE"}, 1, 1, "{} requires 1 argument", "", rows<type_of>(kEmpty)},
      {{"JSON_OBJECT"}, 0, kAnyNumber, "{} requires even number of arguments (key-value pairs)", "", bind_object},
      {{"JSON_ARRAY"}, 0, kAnyNumber, "", "", bind_array},
  };
}

}  // namespace quorvane
