// One step of a wait for a timed mutex, between which the waiter looks at its cancel flag or its deadline.
#pragma once

#include <chrono>

namespace quorvane {

/// Locks the mutex if it is free within a millisecond.
template <class TimedMutex>
bool try_lock_briefly(TimedMutex& mutex) {
  // The thread sanitizer does not know timed waits by the steady clock.
  return mutex.try_lock() || mutex.try_lock_until(std::chrono::system_clock::now() + std::chrono::milliseconds(1));
}

}  // namespace quorvane
