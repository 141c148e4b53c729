// Ctrl-C as a file descriptor that servers can wait for.
//
// While any StopSignal exists, a handler for SIGINT writes to one eventfd of the process. Nobody reads it, so it stays
// readable and wakes every server. The last StopSignal puts the previous handler back, and so does a forked child.
#pragma once

namespace quorvane {

/// Whether the previous handler sees a Ctrl-C too. Python's raises KeyboardInterrupt in the main thread, which is
/// wanted unless that thread is the one that serves.
enum class Interrupt { forward, consume };

class StopSignal {
 public:
  explicit StopSignal(Interrupt);
  StopSignal(const StopSignal&) = delete;
  ~StopSignal();

  /// Returns the descriptor, which is readable after Ctrl-C.
  int fd() const;

  /// Blocks until Ctrl-C.
  void wait() const;

 private:
  const Interrupt interrupt_;
};

}  // namespace quorvane
