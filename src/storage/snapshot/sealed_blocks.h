// Whatever grows in small steps and is shared between snapshots is a list of blocks that never change. Neighbours of
// about one size merge, so the list stays short and each item is copied only a few times in its life.
#pragma once

#include <cstddef>
#include <cstdint>

namespace quorvane {

/// Returns how many of the last blocks are to become one of at most `largest` items; 1 means that none merge.
template <class SizeOf>
size_t blocks_to_merge(size_t blocks, uint64_t largest, SizeOf size_of) {
  constexpr size_t kFewest = 4;
  size_t count = 0;
  for (uint64_t total = 0; count < blocks; ++count) {
    uint64_t size = size_of(blocks - 1 - count);
    if (count > 0 && (size > 2 * total || total + size > largest)) break;
    total += size;
  }
  return count >= kFewest ? count : 1;
}

}  // namespace quorvane
