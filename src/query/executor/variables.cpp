#include "query/executor/variables.h"

#include <unicode/locid.h>
#include <unicode/unistr.h>

#include <string>
#include <unordered_map>

namespace quorvane {
namespace {

thread_local std::unordered_map<std::string, Value> variables;

std::string key_of(std::string_view name) {
  std::string key;
  return icu::UnicodeString::fromUTF8(name).toLower(icu::Locale::getRoot()).toUTF8String(key);
}

}  // namespace

std::optional<Value> lookup_session_variable(std::string_view name) {
  auto found = variables.find(key_of(name));
  if (found == variables.end()) return std::nullopt;
  return found->second;
}

void set_session_variable(std::string_view name, Value value) { variables[key_of(name)] = std::move(value); }

void reset_session_variable(std::string_view name) { variables.erase(key_of(name)); }

}  // namespace quorvane
