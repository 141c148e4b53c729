#include "base/fork.h"

#include <pthread.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

namespace quorvane {
namespace {

constexpr auto kLongestWait = std::chrono::milliseconds(500);
constexpr auto kPollInterval = std::chrono::microseconds(100);

// An entering thread raises the first counter and then reads the second; a closing thread does the opposite. So at
// least one of them sees the other.
std::atomic<int> threads_inside = 0;
std::atomic<int> threads_closing = 0;

thread_local int own_guards = 0;
thread_local bool is_closing = false;

void enter() {
  ++threads_inside;
  while (threads_closing > 0 && !is_closing) {
    --threads_inside;
    while (threads_closing > 0) std::this_thread::sleep_for(kPollInterval);
    ++threads_inside;
  }
}

/// Keeps other threads out, and tells whether those inside have left in time.
bool close_engine() {
  is_closing = true;
  ++threads_closing;
  const auto deadline = std::chrono::steady_clock::now() + kLongestWait;
  while (threads_inside > (own_guards > 0)) {
    if (std::chrono::steady_clock::now() > deadline) return false;
    std::this_thread::sleep_for(kPollInterval);
  }
  return true;
}

std::mutex child_handlers_mutex;

std::vector<std::function<void()>>& child_handlers() {
  static auto& handlers = *new std::vector<std::function<void()>>;
  return handlers;
}

void before_fork() {
  close_engine();
  child_handlers_mutex.lock();
}

void resume_parent() {
  child_handlers_mutex.unlock();
  is_closing = false;
  --threads_closing;
}

void resume_child() {
  child_handlers_mutex.unlock();
  is_closing = false;
  threads_closing = 0;
  threads_inside = own_guards > 0;
  for (const auto& handler : child_handlers()) handler();
}

// The engine has this one set of fork handlers, so the order of its steps doesn't depend on what was used first.
[[maybe_unused]] const int kRegistered = pthread_atfork(before_fork, resume_parent, resume_child);

void before_exit(int status, void*) {
  if (close_engine()) return;
  std::fflush(nullptr);
  _exit(status);
}

}  // namespace

EngineGuard::EngineGuard() {
  if (own_guards++ == 0) enter();
}

EngineGuard::~EngineGuard() {
  if (--own_guards == 0) --threads_inside;
}

EnginePause::EnginePause() : guards_(std::exchange(own_guards, 0)) {
  if (guards_ > 0) --threads_inside;
}

EnginePause::~EnginePause() {
  if (guards_ > 0) enter();
  own_guards = guards_;
}

void after_fork(std::function<void()> in_child) {
  std::lock_guard lock(child_handlers_mutex);
  child_handlers().push_back(std::move(in_child));
}

void guard_exit() { on_exit(before_exit, nullptr); }

}  // namespace quorvane
