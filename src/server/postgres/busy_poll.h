// Busy polling of a socket before its thread blocks, with exponential backoff.
//
// Waking a sleeping thread, and the idle processor under it, can take several times as long as a short statement. A
// client on the same machine often sends its next message sooner than that. One that doesn't is polled ever more
// rarely, and an idle connection costs nothing.
#pragma once

namespace quorvane::postgres {

class BusyPoll {
 public:
  /// Returns when the socket has input, or after a fraction of a millisecond, or at once if polling is unlikely to pay.
  void wait_briefly(int socket);

 private:
  int backoff_ = 0;  // How many waits were to be skipped after the last poll.
  int waits_to_skip_ = 0;
};

}  // namespace quorvane::postgres
