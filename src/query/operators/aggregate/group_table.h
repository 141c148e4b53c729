// The hash table of grouping, DISTINCT, set operations and joins: open addressing with linear probing. It numbers keys
// in order of first appearance and compares them exactly. Aggregate states live elsewhere, under those numbers.
#pragma once

#include <cstdint>
#include <memory_resource>

#include "base/pool_vector.h"
#include "query/operators/aggregate/key_words.h"

namespace quorvane {

/// One thread may add at a time, or any number may search. The table copies the keys that it keeps.
class alignas(64) GroupTable {
 public:
  static constexpr uint32_t kAbsent = UINT32_MAX;

  /// The layout must outlive the table.
  explicit GroupTable(const KeyLayout&);

  uint32_t size() const { return size_; }

  /// Writes the group number of each key. A new key gets the next number and is flagged in `is_new`.
  void add(const KeySpan&, uint32_t* groups, uint8_t* is_new);

  /// Returns the number of a group, or kAbsent.
  uint32_t find(std::span<const uint64_t> key) const;

  /// These prefetch what `find` reads first and second.
  void prefetch_slot(uint64_t hash) const { __builtin_prefetch(&slots_[home(hash)]); }
  void prefetch_key(uint64_t hash) const { __builtin_prefetch(keys_.data() + size_t{slots_[home(hash)]} * width_); }

  /// Makes room for this many groups in all.
  void reserve(size_t groups);

 private:
  /// Skips the top 8 bits of the hash, which all keys of a partition may share.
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
  PoolVector<uint32_t> slots_;  // A group's number + 1, or 0 for an empty slot.
  PoolVector<uint64_t> keys_;   // A dummy key, then the key of each group, so that a slot's content is an index.
  std::pmr::monotonic_buffer_resource long_texts_;
};

}  // namespace quorvane
