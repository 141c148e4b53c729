// What a segment keeps to speed up vector searches in one of its columns. Segments never change, so it is never stale.
//
// All sketches of the process together take at most an eighth of the machine's memory. A segment whose sketch does not
// fit is searched without one; nothing is evicted, since every search reads all segments in turn.
#pragma once

#include <atomic>

#include "base/call_context.h"
#include "compute/vector_sketch.h"
#include "storage/format/segment.h"

namespace quorvane {

/// Thread-safe. No thread waits for another: while one fills the cache, the others search without it.
class SketchCache {
 public:
  struct Entry {
    MemoryCharge charge;
    VectorSketch sketch;
    ChunkPtr decompressed;  // Set for a compressed row group: the vectors, without the rest of the group.
  };

  static SketchCache& of(const Segment&, int column);

  ~SketchCache() { delete entry_.load(); }

  /// Returns null until the cache is filled.
  const Entry* find() const { return entry_; }

  /// Counts queries that had no entry, and fills the cache once that pays off. `block` is all that `chunk` holds.
  const Entry* record_miss(size_t queries, const VectorBlock& block, const Chunk& chunk, const Column&, CallContext&);

 private:
  std::atomic<size_t> missed_queries_ = 0;
  std::atomic<bool> is_claimed_ = false;
  std::atomic<const Entry*> entry_ = nullptr;
};

}  // namespace quorvane
