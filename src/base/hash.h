// Seeded hash functions for in-memory hash tables. Hashes differ from process to process, so they must never be stored
// or determine the order of a result.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/bytes.h"
#include "base/platform.h"

namespace quorvane {

/// A random seed for each process, so that an attacker cannot prepare colliding keys.
extern const uint64_t kHashSeed;

QUORVANE_ALWAYS_INLINE uint64_t hash_step(uint64_t hash, uint64_t word) {
  auto product = static_cast<unsigned __int128>(hash ^ word) * 0x9E3779B97F4A7C15;
  return static_cast<uint64_t>(product) ^ static_cast<uint64_t>(product >> 64);
}

/// Finalises a hash. Its high bits are the best mixed, so tables index by those.
QUORVANE_ALWAYS_INLINE uint64_t hash_end(uint64_t hash) { return hash * 0xD6E8FEB86659FD93; }

QUORVANE_ALWAYS_INLINE uint64_t hash_word(uint64_t word) { return hash_end(hash_step(kHashSeed, word)); }

/// Hashes eight bytes at a time. The tail is read as an overlapping word, which avoids a loop over single bytes.
QUORVANE_ALWAYS_INLINE uint64_t hash_bytes(std::string_view bytes) {
  const char* first = bytes.data();
  const size_t size = bytes.size();
  uint64_t hash = hash_step(kHashSeed, size);
  uint64_t last = 0;
  if (size >= 8) {
    for (size_t i = 0; i + 8 < size; i += 8) hash = hash_step(hash, load<uint64_t>(first + i));
    last = load<uint64_t>(first + size - 8);
  } else if (size >= 4) {
    last = uint64_t{load<uint32_t>(first)} << 32 | load<uint32_t>(first + size - 4);
  } else if (size > 0) {
    last = load<uint8_t>(first) << 16 | load<uint8_t>(first + size / 2) << 8 | load<uint8_t>(first + size - 1);
  }
  return hash_end(hash_step(hash, last));
}

}  // namespace quorvane
