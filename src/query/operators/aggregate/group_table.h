// The hash table under grouping, DISTINCT, set operations and joins. It numbers keys in the order in
// which they first come, compares them exactly, and knows nothing of what is kept for a group.
#pragma once

#include <cstdint>
#include <memory_resource>

#include "base/pool_vector.h"
#include "query/operators/aggregate/key_words.h"

namespace quorvane {

/// One thread adds at a time; any number may search. It copies what it keeps of a key.
class alignas(64) GroupTable {
 public:
  static constexpr uint32_t kAbsent = UINT32_MAX;

  /// Refers to the layout.
  explicit GroupTable(const KeyLayout&);

  uint32_t size() const { return size_; }

  /// Writes the number of each key's group; a key that is new gets the next one, and is marked.
  void add(const KeySpan&, uint32_t* groups, uint8_t* is_new);

  /// Returns the number of a group, or kAbsent.
  uint32_t find(std::span<const uint64_t> key) const;

  /// Start to load what `find` is going to read first, and second.
  void prefetch_slot(uint64_t hash) const { __builtin_prefetch(&slots_[home(hash)]); }
  void prefetch_key(uint64_t hash) const { __builtin_prefetch(keys_.data() + size_t{slots_[home(hash)]} * width_); }

  /// Makes room for this many groups in all.
  void reserve(size_t groups);

 private:
  /// Passes over the top 8 bits, which all keys of a partition may share.
  size_t home(uint64_t hash) const { return hash << 8 >> home_shift_; }
  template <size_t Width>
  void add_block(const KeySpan&, uint32_t* groups, uint8_t* is_new);
  template <size_t Width>
  bool equal(const uint64_t* a, const uint64_t* b, size_t width) const;
  void keep_long_texts(uint64_t* key);

  const KeyLayout& layout_;
  uint32_t width_;
  uint32_t size_ = 0;
  uint32_t capacity_ = 0;
  size_t home_shift_ = 0;
  PoolVector<uint32_t> slots_;  // Hold a group's number + 1, or 0. Probing is linear.
  PoolVector<uint64_t> keys_;   // Has the key of each group behind a dummy, so that a slot is an index.
  std::pmr::monotonic_buffer_resource long_texts_;
};

}  // namespace quorvane
