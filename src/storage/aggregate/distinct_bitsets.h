// Duplicate elimination without hashing, for keys that have codes: a bit for each code, set where a row has it.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "base/pool_vector.h"
#include "storage/aggregate/key_coder.h"
#include "storage/scan/scan.h"

namespace quorvane {

/// Returns a column for each key, with its distinct combinations among the rows that pass any of the scans, which must
/// be of one snapshot. They come in the order of their first appearance, scan after scan, and are at most `enough`.
/// Returns nothing if the keys have no codes, or too many.
std::optional<std::vector<ArrayPtr>> distinct_keys(std::span<const Scan>, std::span<const GroupKey>, uint64_t enough);

/// The distinct values of one key within each group: a bit for each pair of slot and code.
class DistinctBitsets {
 public:
  /// Returns nothing if the key has no codes, or the bits would take too much memory.
  static std::optional<DistinctBitsets> make(const Snapshot&, const GroupKey&, uint32_t slots, CallContext&);

  const KeyCoder& coder() const { return *coder_; }

  /// Marks a block of rows. Any number of workers of one loop may call it at once.
  void mark(const uint32_t* slots, std::span<const uint32_t> codes);

  /// Must be called after the last `mark`, before the results are read.
  void close();

  /// Counts the values of a slot, without NULL.
  int64_t count(uint32_t slot) const;

  /// Returns the smallest or the largest text of each of the slots.
  ArrayPtr extreme_texts(std::span<const uint32_t> slots, bool largest) const;

 private:
  const uint64_t* words_of(uint32_t slot) const { return &bitsets_[0][slot * words_per_slot_]; }

  std::unique_ptr<const KeyCoder> coder_;
  size_t words_per_slot_ = 0;
  size_t words_ = 0;
  /// A small bitset exists once for each worker, since they would contend for its cache lines. A large one is shared.
  bool is_shared_ = false;
  std::vector<PoolVector<uint64_t>> bitsets_;
};

}  // namespace quorvane
