// Numbers in network byte order, as every PostgreSQL message has them.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <string>
#include <type_traits>

namespace quorvane::postgres {

template <class T>
T load_big_endian(const char* from) {
  std::array<char, sizeof(T)> bytes;
  std::reverse_copy(from, from + sizeof(T), bytes.begin());
  return std::bit_cast<T>(bytes);
}

/// The type must be spelled out, so that each call shows the width on the wire.
template <class T>
void store_big_endian(char* to, std::type_identity_t<T> number) {
  std::ranges::reverse_copy(std::bit_cast<std::array<char, sizeof(T)>>(number), to);
}

template <class T>
void append_big_endian(std::string& out, std::type_identity_t<T> number) {
  char bytes[sizeof(T)];
  store_big_endian<T>(bytes, number);
  out.append(bytes, sizeof bytes);
}

}  // namespace quorvane::postgres
