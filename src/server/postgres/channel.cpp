#include "server/postgres/channel.h"

#include <sys/socket.h>

#include <cerrno>

#include "base/error.h"
#include "server/postgres/big_endian.h"

namespace quorvane::postgres {
namespace {

constexpr uint32_t kMaxStartupLength = 10'000;
constexpr uint32_t kMaxMessageLength = 1 << 30;

/// An idle connection gives back the memory that one large message or result has taken.
void release_if_large(std::string& buffer) {
  if (buffer.empty() && buffer.capacity() > 1 << 20) buffer.shrink_to_fit();
}

}  // namespace

std::optional<StartupPacket> Channel::read_startup_packet() {
  const std::optional<std::string_view> body = read_body(kMaxStartupLength);
  return body ? std::optional(parse_startup_packet(*body)) : std::nullopt;
}

std::optional<FrontendMessage> Channel::read_message() {
  const std::optional<std::string_view> first = read_bytes(1);
  if (!first) return std::nullopt;
  const char type = first->front();
  const std::optional<std::string_view> body = read_body(kMaxMessageLength);
  return body ? std::optional(parse_frontend_message(type, *body)) : std::nullopt;
}

std::optional<std::string_view> Channel::read_body(uint32_t max_length) {
  const std::optional<std::string_view> header = read_bytes(sizeof(uint32_t));
  if (!header) return std::nullopt;
  const auto length = load_big_endian<uint32_t>(header->data());
  if (length < sizeof length || length > max_length) throw Error{ErrorKind::invalid_data, "Invalid message length"};
  return read_bytes(length - sizeof length);
}

std::optional<std::string_view> Channel::read_bytes(size_t count) {
  while (is_open_ && input_.size() - consumed_ < count) is_open_ = receive();
  if (!is_open_) return std::nullopt;
  consumed_ += count;
  return std::string_view(input_).substr(consumed_ - count, count);
}

bool Channel::receive() {
  input_.erase(0, std::exchange(consumed_, 0));
  release_if_large(input_);
  release_if_large(output_);
  poll_.wait_briefly(socket_);
  char bytes[16 << 10];
  const ssize_t count = recv(socket_, bytes, sizeof bytes, 0);
  if (count > 0) input_.append(bytes, count);
  return count > 0 || (count < 0 && errno == EINTR);
}

bool Channel::flush() {
  for (std::string_view rest = output_; is_open_ && !rest.empty();) {
    const ssize_t count = send(socket_, rest.data(), rest.size(), MSG_NOSIGNAL);
    if (count >= 0)
      rest.remove_prefix(count);
    else if (errno != EINTR)
      is_open_ = false;
  }
  output_.clear();
  return is_open_;
}

}  // namespace quorvane::postgres
