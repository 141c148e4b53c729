// Keeps `fork` and the end of the process away from threads that are working in the engine.
//
// Only the forking thread lives on in a child, so a mutex that another thread held would stay locked there, and a table
// that it was changing would stay half changed. At the end of the process, static objects would be destroyed under it.
// Both therefore let no further thread into the engine, and wait up to half a second for those that are inside.
#pragma once

#include <functional>

namespace quorvane {

/// Marks the calling thread as working in the engine; the constructor waits while another thread forks or exits.
///
/// Every thread that starts work of its own holds one: a Python call, a server connection, a background job. Tasks of
/// `parallel_for` are covered by the thread that runs the loop. Guards nest. Take one before any lock of the engine.
class EngineGuard {
 public:
  EngineGuard();
  EngineGuard(const EngineGuard&) = delete;
  ~EngineGuard();
};

/// Suspends the guards of the calling thread during a long wait, such as for a client or a job. The thread must hold no
/// lock of the engine.
class EnginePause {
 public:
  EnginePause();
  EnginePause(const EnginePause&) = delete;
  ~EnginePause();

 private:
  int guards_;
};

/// Registers what a forked child must do first. If the wait ran out, any mutex may have been copied in its locked
/// state: replace such things, don't lock them.
void after_fork(std::function<void()> in_child);

/// Makes `exit` wait for the threads in the engine before it destroys static objects. If they are still busy, the
/// process ends at once with its status, which tables survive as they do a kill. Threads that want to enter from then
/// on wait forever, so no static destructor may join one.
///
/// Call this as late as possible: exit handlers run in the reverse order of their registration.
void guard_exit();

}  // namespace quorvane
