// Serialisation of little-endian numbers and byte strings. Bytes are owned by std::string and borrowed through
// std::string_view; nothing here requires alignment.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

#include "base/strings.h"

namespace quorvane {

static_assert(std::endian::native == std::endian::little, "files are read and written with memcpy");

template <class T>
T load(const void* from) {
  T value;
  std::memcpy(&value, from, sizeof value);
  return value;
}

template <class T>
void store(void* to, T value) {
  std::memcpy(to, &value, sizeof value);
}

uint32_t crc32(std::string_view bytes, uint32_t so_far = 0);

/// A bounds-checked reader of untrusted bytes. Reading past the end throws an Error of the kind
/// invalid_data with the message `truncated`. Both arguments must outlive the reader.
class ByteReader {
 public:
  ByteReader(std::string_view bytes, std::string_view truncated) : bytes_(bytes), truncated_(truncated) {}

  template <class T>
  T read() {
    return load<T>(bytes(sizeof(T)).data());
  }

  /// Returns the next `count` items of `width` bytes each; their product may overflow.
  std::string_view bytes(uint64_t count, uint64_t width = 1) {
    uint64_t size;
    if (__builtin_mul_overflow(count, width, &size) || size > left()) fail();
    position_ += size;
    return bytes_.substr(position_ - size, size);
  }

  /// Reads a length of the type `Length`, then that many bytes.
  template <class Length>
  std::string_view sized_bytes() {
    return bytes(read<Length>());
  }

  /// Like `sized_bytes`, but fails unless the bytes are valid UTF-8.
  template <class Length>
  std::string_view text() {
    std::string_view text = sized_bytes<Length>();
    if (!is_utf8(text)) fail();
    return text;
  }

  /// Reads a byte, and fails unless it is 0 or 1.
  bool flag() {
    auto byte = read<uint8_t>();
    if (byte > 1) fail();
    return byte;
  }

  /// Sets the error message for all later reads.
  void on_truncation(std::string_view text) { truncated_ = text; }

  size_t position() const { return position_; }
  size_t left() const { return bytes_.size() - position_; }
  std::string_view rest() const { return bytes_.substr(position_); }

 private:
  [[noreturn]] void fail() const;

  std::string_view bytes_;
  std::string_view truncated_;
  size_t position_ = 0;
};

/// Serialises into a growing string.
class ByteWriter {
 public:
  /// The type must be spelled out, as in `write<uint32_t>(count)`, so that each call shows the width on disk.
  template <class T>
  void write(std::type_identity_t<T> value) {
    bytes_.append(reinterpret_cast<const char*>(&value), sizeof value);
  }

  void bytes(std::string_view bytes) { bytes_ += bytes; }

  /// Writes the length as a `Length`, then the bytes. Throws if the length doesn't fit.
  template <class Length>
  void sized_bytes(std::string_view bytes) {
    if (bytes.size() != static_cast<Length>(bytes.size())) fail(bytes.size(), static_cast<Length>(-1));
    write<Length>(static_cast<Length>(bytes.size()));
    bytes_ += bytes;
  }

  /// Appends zeros and returns where they start; the address is valid until the next append.
  char* zeros(size_t count) {
    bytes_.append(count, '\0');
    return bytes_.data() + bytes_.size() - count;
  }

  /// Overwrites a number that was written before its value was known.
  template <class T>
  void patch(size_t position, std::type_identity_t<T> value) {
    store(bytes_.data() + position, value);
  }

  void reserve(size_t size) { bytes_.reserve(size); }
  size_t size() const { return bytes_.size(); }
  std::string_view view() const { return bytes_; }
  std::string finish() { return std::move(bytes_); }

 private:
  [[noreturn]] static void fail(uint64_t size, uint64_t most);

  std::string bytes_;
};

/// Serialises into existing memory, without bounds checks. The caller has computed the size beforehand.
class ByteCursor {
 public:
  explicit ByteCursor(char* start) : start_(start) {}

  template <class T>
  void write(std::type_identity_t<T> value) {
    store(skip(sizeof value), value);
  }

  void bytes(std::string_view bytes) { bytes.copy(skip(bytes.size()), bytes.size()); }

  /// Steps over bytes that the caller fills, and returns where they start.
  char* skip(size_t count) {
    size_ += count;
    return start_ + size_ - count;
  }

  size_t size() const { return size_; }

 private:
  char* start_;
  size_t size_ = 0;
};

}  // namespace quorvane
