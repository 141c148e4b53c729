// A value that is made when it is first asked for, without a lock, so that no reader waits and no fork can copy it
// half made. Threads that ask at the same time may each make it; all of them get the one that was ready first.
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
