// Finds the values of a JSON text as they are written, without validating it or building a tree.
#pragma once

#include <algorithm>
#include <optional>
#include <string_view>
#include <utility>

namespace quorvane {

inline bool is_json_space(char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; }

/// Walks over the members of an object or the elements of an array.
class JsonScanner {
 public:
  using Text = std::string_view;

  /// Starts behind the opening bracket.
  explicit JsonScanner(Text container) : at_(container.begin() + 1), end_(container.end()) { skip_space(); }

  std::optional<Text> next_element() {
    if (at_ == end_ || *at_ == ']') return std::nullopt;
    const char* start = at_;
    Text element = value();
    skip(',');
    return at_ == start ? std::nullopt : std::optional(element);  // A stray } would never be passed.
  }

  /// Returns the key, with its quotes, and the value.
  std::optional<std::pair<Text, Text>> next_member() {
    if (at_ == end_ || *at_ != '"') return std::nullopt;
    Text key = value();
    skip(':');
    Text found = value();
    skip(',');
    return std::pair(key, found);
  }

  /// Finds the first member whose key is written like `name`.
  std::optional<Text> member(Text name) {
    while (auto next = next_member())
      if (next->first.size() == name.size() + 2 && next->first.substr(1, name.size()) == name) return next->second;
    return std::nullopt;
  }

 private:
  void skip_space() {
    while (at_ != end_ && is_json_space(*at_)) ++at_;
  }

  void skip(char separator) {
    skip_space();
    at_ += at_ != end_ && *at_ == separator;
    skip_space();
  }

  Text value() {
    const char* start = at_;
    if (at_ == end_) return {start, at_};
    if (*at_ == '"')
      skip_string();
    else if (*at_ == '[' || *at_ == '{')
      skip_nested(*at_, *at_ == '[' ? ']' : '}');
    else
      at_ = std::find_if(at_, end_, [](char c) { return c == ',' || c == ']' || c == '}' || c == ' ' || c == '\n'; });
    return {start, at_};
  }

  void skip_string() {
    for (++at_; at_ != end_;) {
      char c = *at_++;
      if (c == '"') return;
      if (c == '\\' && at_ != end_) ++at_;
    }
  }

  void skip_nested(char open, char close) {
    for (size_t depth = 0; at_ != end_;) {
      if (*at_ == '"') {
        skip_string();
        continue;
      }
      char c = *at_++;
      depth += c == open;
      if (c == close && --depth == 0) return;
    }
  }

  const char* at_;
  const char* end_;
};

}  // namespace quorvane
