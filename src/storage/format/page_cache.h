// The page cache: the decompressed bodies of row groups, for the whole process, evicted least recently used first.
// Uncompressed groups don't need it, since they are read in place from the mapped file.
//
// The cache is scan-resistant: a scan uses what is there, but fills only free room and refreshes nothing, so it never
// pushes out a working set. Groups never change, so nothing is invalidated. All methods are thread-safe.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

#include "base/bounded_cache.h"
#include "storage/format/segment.h"

namespace quorvane {

struct GroupBody;

class PageCache {
 public:
  using Page = std::shared_ptr<const GroupBody>;

  static constexpr size_t kDefaultCapacity = size_t{256} << 20;

  struct Statistics {
    uint64_t bytes;
    uint64_t decompressions;
  };

  /// A forked child starts with an empty cache.
  static PageCache& of_process();

  /// Returns the group's body, or null.
  Page find(const Segment*, ReadPattern);

  /// Offers a body that `find` has not returned.
  void add(const Segment*, Page, size_t bytes, ReadPattern);

  void erase(const Segment*);

  /// Empties the cache and gives it another capacity. Tests use it.
  void reset(size_t capacity);

  void count_decompression() { ++decompressions_; }
  Statistics statistics();

 private:
  std::atomic<uint64_t> decompressions_ = 0;
  std::mutex mutex_;  // Guards `pages_`.
  BoundedCache<const Segment*, Page> pages_{kDefaultCapacity};
};

}  // namespace quorvane
