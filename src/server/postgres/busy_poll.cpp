#include "server/postgres/busy_poll.h"

#include <poll.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>

#include "base/at_exit.h"
#include "base/parallel.h"

namespace quorvane::postgres {
namespace {

constexpr auto kLongestPoll = std::chrono::microseconds(200);
constexpr int kLongestBackoff = 255;

std::atomic<size_t> polling_threads = 0;

/// Tells whether input came in time.
bool poll_for_input(int socket) {
  const auto deadline = std::chrono::steady_clock::now() + kLongestPoll;
  pollfd request{.fd = socket, .events = POLLIN};
  while (poll(&request, 1, 0) == 0) {
    std::this_thread::yield();  // The client, or another connection, may be waiting for this processor.
    if (std::chrono::steady_clock::now() > deadline) return false;
  }
  return true;
}

}  // namespace

void BusyPoll::wait_briefly(int socket) {
  if (waits_to_skip_ > 0) {
    --waits_to_skip_;
    return;
  }
  // Each client that is polled needs a processor too.
  const bool has_processor = ++polling_threads <= worker_count() / 2;
  AtExit leave([] { --polling_threads; });
  if (!has_processor) return;
  waits_to_skip_ = backoff_ = poll_for_input(socket) ? 0 : std::min(2 * backoff_ + 1, kLongestBackoff);
}

}  // namespace quorvane::postgres
