// Software prefetching. The hardware prefetcher works only within one page, and only after the first cache misses
// there.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "base/platform.h"

namespace quorvane {

inline constexpr size_t kCacheLineBytes = 64;

/// Prefetches the cache line `bytes` after `place`, for a sequential loop. The address need not be valid.
QUORVANE_ALWAYS_INLINE void prefetch_ahead(const void* place, size_t bytes = 2048) {
  __builtin_prefetch(reinterpret_cast<const void*>(reinterpret_cast<uintptr_t>(place) + bytes));
}

/// Does the same for each cache line of `bytes` bytes that the loop is about to read.
QUORVANE_ALWAYS_INLINE void prefetch_lines_ahead(const void* place, size_t bytes) {
  for (size_t line = 0; line < bytes; line += kCacheLineBytes) prefetch_ahead(static_cast<const char*>(place) + line);
}

/// Prefetches `count` items or, if they are many, enough of them for the hardware prefetcher to take over.
template <class T>
QUORVANE_ALWAYS_INLINE void prefetch_all(const T* items, size_t count) {
  const size_t bytes = std::min<size_t>(count * sizeof(T), 4096);
  for (size_t byte = 0; byte < bytes; byte += kCacheLineBytes) prefetch_ahead(items, byte);
}

}  // namespace quorvane
