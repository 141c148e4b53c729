// Lock-free lazy initialisation: no reader waits, and a fork cannot copy a half-built value. Threads that race may each
// build the value; all of them get the one that was published first.
#pragma once

#include <atomic>
#include <memory>

namespace quorvane {

template <class T>
class Lazy {
 public:
  Lazy() = default;
  Lazy(const Lazy&) = delete;
  ~Lazy() { delete value_.load(); }

  template <class Make>
  const T& get(Make&& make) const {
    const T* ready = value_.load(std::memory_order_acquire);
    if (ready) return *ready;
    std::unique_ptr<const T> made(new T(make()));
    return value_.compare_exchange_strong(ready, made.get()) ? *made.release() : *ready;
  }

 private:
  mutable std::atomic<const T*> value_ = nullptr;
};

}  // namespace quorvane
