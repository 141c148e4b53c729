// The merge policy for data that grows in small steps and is shared between snapshots. Such data is a list of immutable
// blocks, and neighbours of similar size are merged, as in a size-tiered LSM tree. The list therefore stays short, and
// each item is copied only a logarithmic number of times.
#pragma once

#include <cstddef>
#include <cstdint>

namespace quorvane {

/// Returns how many trailing blocks to merge into one of at most `largest` items; 1 means that none are merged.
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
