// The two notations in which trees are written, JSON and debug text, behind one writer interface.
//
//              JSON                    debug text
//   record     {"a":1,"b":2}           Name { a: 1, b: 2 }
//   tagged     {"Name":1}              Name(1)
//   unit       "Name"                  Name
//   optional   null, 1                 None, Some(1)
//   pair       [1,2]                   (1, 2)
#pragma once

#include <string>
#include <string_view>
#include <utility>

#include "data/value.h"

namespace quorvane::sql {

enum class Notation { json, debug };

class TreeText {
 public:
  explicit TreeText(Notation notation) : is_json_(notation == Notation::json) {}

  std::string finish() && { return std::move(text_); }

  /// Opens a record that is one kind of a union. Only JSON writes the kind's name before the record.
  void open_kind(std::string_view name);
  void close_kind() { put("}", ""); }

  void open_record(std::string_view name);
  /// Writes the name of a field, after `separator` unless it is the first.
  void field(std::string_view name);
  void close_record() { put("}", " }"); }

  void open_tag(std::string_view name);
  void close_tag() { put("}", ")"); }

  void open_list() { text_ += '['; }
  void close_list() { text_ += ']'; }
  void open_pair() { put("[", "("); }
  void close_pair() { put("]", ")"); }
  void separator() { put(",", ", "); }

  void absent() { put("null", "None"); }
  void open_present() { put("", "Some("); }
  void close_present() { put("", ")"); }

  void unit(std::string_view name);
  void string(std::string_view);
  void boolean(bool value) { text_ += value ? "true" : "false"; }
  void number(int64_t value) { text_ += std::to_string(value); }
  void number(uint64_t value) { text_ += std::to_string(value); }
  void number(float);
  void number(double);
  void value(const Value&);

  void list(const auto& elements, auto&& write_element) {
    open_list();
    for (bool first = true; const auto& element : elements) {
      if (!std::exchange(first, false)) separator();
      write_element(element);
    }
    close_list();
  }

 private:
  void put(std::string_view json, std::string_view debug) { text_ += is_json_ ? json : debug; }
  void escape(char);
  void payload(const Value&);

  bool is_json_;
  std::string text_;
};

}  // namespace quorvane::sql
