// SQL variables. They belong to the calling thread and live as long as it does; their names ignore case.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>

#include "data/value.h"

namespace quorvane {

std::optional<Value> lookup_session_variable(std::string_view name);
void set_session_variable(std::string_view name, Value);
void reset_session_variable(std::string_view name);

using SqlVariables = std::unordered_map<std::string, Value>;

const SqlVariables& thread_variables();

/// Lets a thread work on behalf of another: while this object lives, the given variables replace the thread's own.
class BorrowedVariables {
 public:
  explicit BorrowedVariables(SqlVariables);
  BorrowedVariables(const BorrowedVariables&) = delete;
  ~BorrowedVariables();

 private:
  SqlVariables own_;
};

}  // namespace quorvane
