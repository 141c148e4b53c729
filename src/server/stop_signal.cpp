#include "server/stop_signal.h"

#include <poll.h>
#include <signal.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <condition_variable>
#include <cstring>
#include <mutex>

#include "base/error.h"
#include "base/fork.h"

namespace quorvane {
namespace {

// The handler reads these. The descriptor is never closed while a handler could still be about to write to it.
std::atomic<int> event = -1;
std::atomic<int> consumers = 0;
struct sigaction previous_action;

struct Listeners {
  std::mutex mutex;  // Guards `count` and the installation of the handler.
  std::condition_variable none_left;
  int count = 0;
};

void on_interrupt(int signal, siginfo_t* information, void* context) {
  const int saved_errno = errno;
  const bool forwards = consumers == 0;  // Read first: the write lets the consumer leave.
  eventfd_write(event, 1);
  errno = saved_errno;
  if (!forwards || previous_action.sa_handler == SIG_DFL || previous_action.sa_handler == SIG_IGN) return;
  if (previous_action.sa_flags & SA_SIGINFO)
    previous_action.sa_sigaction(signal, information, context);
  else
    previous_action.sa_handler(signal);
}

bool is_handler_installed() {
  struct sigaction current;
  sigaction(SIGINT, nullptr, &current);
  return current.sa_sigaction == on_interrupt;
}

void install_handler() {
  if (is_handler_installed()) return;
  sigaction(SIGINT, nullptr, &previous_action);
  struct sigaction action = {};
  action.sa_sigaction = on_interrupt;
  action.sa_flags = SA_SIGINFO | SA_ONSTACK;
  sigaction(SIGINT, &action, nullptr);
}

/// A handler that the program has installed meanwhile stays.
void restore_handler() {
  if (is_handler_installed()) sigaction(SIGINT, &previous_action, nullptr);
}

Listeners& listeners() {
  static Listeners* of_process = [] {
    // A child shares the eventfd with its parent, whose servers a Ctrl-C in the child must not stop.
    after_fork([] {
      restore_handler();
      if (event >= 0) close(event.exchange(-1));
      consumers = 0;
      of_process = new Listeners;
    });
    return new Listeners;
  }();
  return *of_process;
}

bool is_raised(int timeout_milliseconds) {
  pollfd readable{.fd = event, .events = POLLIN};
  return poll(&readable, 1, timeout_milliseconds) > 0;
}

}  // namespace

StopSignal::StopSignal(Interrupt interrupt) : interrupt_(interrupt) {
  Listeners& all = listeners();
  std::unique_lock lock(all.mutex);
  if (event < 0) event = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
  if (event < 0) throw Error{ErrorKind::io, "cannot watch for Ctrl-C: ", std::strerror(errno)};
  // An earlier Ctrl-C is meant for the servers that are still stopping, and is cleared once they have.
  all.none_left.wait(lock, [&] { return all.count == 0 || !is_raised(0); });
  if (eventfd_t earlier; all.count++ == 0) eventfd_read(event, &earlier);
  if (interrupt_ == Interrupt::consume) ++consumers;
  install_handler();
}

StopSignal::~StopSignal() {
  Listeners& all = listeners();
  std::lock_guard lock(all.mutex);
  if (--all.count == 0) restore_handler();
  if (interrupt_ == Interrupt::consume) --consumers;
  all.none_left.notify_all();
}

int StopSignal::fd() const { return event; }

void StopSignal::wait() const {
  while (!is_raised(-1)) continue;
}

}  // namespace quorvane
