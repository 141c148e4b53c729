// An array of fixed size from Arrow's pool, not initialised. Large scratch belongs here: the pool
// keeps its pages between queries, while those of a std::vector are fetched and zeroed each time.
#pragma once

#include <span>

#include "base/arrow.h"

namespace quorvane {

template <class T>
class PooledArray : public std::span<T> {
 public:
  PooledArray() = default;
  explicit PooledArray(size_t size) : PooledArray(allocate_buffer(size * sizeof(T)), size) {}

 private:
  PooledArray(BufferPtr buffer, size_t size)
      : std::span<T>(static_cast<T*>(writable_bytes(buffer)), size), buffer_(std::move(buffer)) {}

  BufferPtr buffer_;
};

}  // namespace quorvane
