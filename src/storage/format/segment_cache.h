// The process-wide LRU cache of large structures that are derived from a segment, such as group codes. Segments never
// change, so an entry is never stale: it leaves when the cache is full or its segment is destroyed. Its memory is not
// charged to any query. Small things belong in `Segment::derived`, which never evicts.
#pragma once

#include <memory>
#include <string>
#include <typeindex>

#include "storage/format/segment.h"

namespace quorvane {

/// Thread-safe. An entry is named by its segment, its type T and a Key. T tells its size with `size_t bytes() const`.
/// It must not own a segment, which could then never be destroyed.
class SegmentCache {
 public:
  static constexpr size_t kDefaultCapacity = size_t{256} << 20;

  struct Key {
    int column = 0;
    std::string expression = {};  // Tells apart several entries of one type for one column.
  };

  /// Returns the entry, or null.
  template <class T>
  static std::shared_ptr<const T> find(const Segment& segment, const Key& key) {
    return std::static_pointer_cast<const T>(find(segment, typeid(T), key));
  }

  /// Adds or replaces an entry, and returns it even if it is too large to be kept.
  template <class T>
  static std::shared_ptr<const T> put(const Segment& segment, const Key& key, T value) {
    auto entry = std::make_shared<const T>(std::move(value));
    put(segment, typeid(T), key, entry, entry->bytes());
    return entry;
  }

  /// Returns the entry, and calls `make` without any lock if there is none. Threads that miss together each call it.
  template <class T, class Make>
  static std::shared_ptr<const T> get(const Segment& segment, const Key& key, Make&& make) {
    std::shared_ptr<const T> entry = find<T>(segment, key);
    return entry ? entry : put<T>(segment, key, make());
  }

  /// Drops all entries and sets the capacity in bytes. Tests and benchmarks use it.
  static void reset(size_t capacity = kDefaultCapacity);

 private:
  static std::shared_ptr<const void> find(const Segment&, std::type_index, const Key&);
  static void put(const Segment&, std::type_index, const Key&, std::shared_ptr<const void>, size_t bytes);
};

}  // namespace quorvane
