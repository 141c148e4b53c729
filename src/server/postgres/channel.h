// The socket of one PostgreSQL connection, with a buffer for each direction.
//
// The input buffer grows with the bytes that arrive, never with the length that a client claims. Once a read or a write
// has failed, the channel is closed: it reads nothing more, and drops what it is given.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "server/postgres/busy_poll.h"
#include "server/postgres/messages.h"

namespace quorvane::postgres {

class Channel {
 public:
  /// Borrows a blocking socket.
  explicit Channel(int socket) : socket_(socket) {}

  /// These return nothing at the end of the stream, and throw if the message is malformed or too long. The result
  /// borrows from the channel until the next read.
  std::optional<StartupPacket> read_startup_packet();
  std::optional<FrontendMessage> read_message();

  /// The bytes that the next `flush` sends.
  std::string& output() { return output_; }
  void write(const BackendMessage& message) { message.append_to(output_); }

  /// Tells whether enough output has gathered to be worth a system call.
  bool is_output_full() const { return output_.size() >= kFullOutput; }

  /// Blocks until the client has taken the output, and tells whether the channel is still open.
  bool flush();

 private:
  static constexpr size_t kFullOutput = 64 << 10;

  /// Consumes so many bytes, and waits for them if need be.
  std::optional<std::string_view> read_bytes(size_t count);
  std::optional<std::string_view> read_body(uint32_t max_length);
  bool receive();

  const int socket_;
  BusyPoll poll_;
  bool is_open_ = true;
  std::string input_;
  size_t consumed_ = 0;  // The bytes at the start of `input_` that have been read.
  std::string output_;
};

}  // namespace quorvane::postgres
