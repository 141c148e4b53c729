// Runs a function when its scope is left, on whichever way.
#pragma once

#include <utility>

namespace quorvane {

/// Takes a function that doesn't throw.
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
