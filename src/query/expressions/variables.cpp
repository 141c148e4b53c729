#include "query/expressions/variables.h"

#include <utility>

#include "base/strings.h"

namespace quorvane {
namespace {

thread_local SqlVariables variables;

}  // namespace

std::optional<Value> lookup_session_variable(std::string_view name) {
  auto found = variables.find(unicode_lower(name));
  if (found == variables.end()) return std::nullopt;
  return found->second;
}

void set_session_variable(std::string_view name, Value value) { variables[unicode_lower(name)] = std::move(value); }

void reset_session_variable(std::string_view name) { variables.erase(unicode_lower(name)); }

const SqlVariables& thread_variables() { return variables; }

BorrowedVariables::BorrowedVariables(SqlVariables borrowed) : own_(std::exchange(variables, std::move(borrowed))) {}

BorrowedVariables::~BorrowedVariables() { variables = std::move(own_); }

}  // namespace quorvane
