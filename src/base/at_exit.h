// A scope guard: runs a function when the scope ends, by return or by exception.
#pragma once

#include <utility>

namespace quorvane {

/// The function must not throw.
template <class F>
class AtExit {
 public:
  explicit AtExit(F action) : action_(std::move(action)) {}
  AtExit(const AtExit&) = delete;
  ~AtExit() { action_(); }

 private:
  F action_;
};

}  // namespace quorvane
