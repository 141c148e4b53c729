#include "storage/format/segment_cache.h"

#include <mutex>
#include <unordered_set>

#include "base/bounded_cache.h"
#include "base/fork.h"
#include "base/hash.h"

namespace quorvane {
namespace {

/// Roughly what the bookkeeping of one entry takes, so that even empty entries fill the cache.
constexpr size_t kBytesPerEntry = 256;

struct EntryName {
  const Segment* segment;
  std::type_index type;
  int column;
  std::string expression;

  bool operator==(const EntryName&) const = default;
};

struct HashOfName {
  size_t operator()(const EntryName& name) const {
    return hash_step(hash_step(hash_bytes(name.expression), reinterpret_cast<uintptr_t>(name.segment)), name.column);
  }
};

using Entries = BoundedCache<EntryName, std::shared_ptr<const void>, HashOfName>;

struct SharedCache {
  std::mutex mutex;  // Guards `entries`, and the names of every EntryOwner.
  Entries entries{SegmentCache::kDefaultCapacity};
};

SharedCache& shared_cache() {
  // A forked child abandons the parent's cache, whose mutex may be locked.
  static SharedCache* cache = (after_fork([] { cache = new SharedCache; }), new SharedCache);
  return *cache;
}

/// Lives and dies with a segment, and removes the segment's entries before its address can be reused.
class EntryOwner {
 public:
  EntryOwner() = default;
  EntryOwner(EntryOwner&&) = default;

  ~EntryOwner() {
    if (names_.empty()) return;
    SharedCache& cache = shared_cache();
    const std::lock_guard lock(cache.mutex);
    for (const EntryName& name : names_) cache.entries.erase(name);
  }

  void add(const EntryName& name) const { names_.insert(name); }

 private:
  mutable std::unordered_set<EntryName, HashOfName> names_;
};

}  // namespace

std::shared_ptr<const void> SegmentCache::find(const Segment& segment, std::type_index type, const Key& key) {
  const EntryName name{&segment, type, key.column, key.expression};
  SharedCache& cache = shared_cache();
  const std::lock_guard lock(cache.mutex);
  const auto* found = cache.entries.find(name);
  return found ? *found : nullptr;
}

void SegmentCache::put(const Segment& segment, std::type_index type, const Key& key, std::shared_ptr<const void> entry,
                       size_t bytes) {
  const EntryName name{&segment, type, key.column, key.expression};
  const EntryOwner& owner = segment.derived<EntryOwner>(kIdColumn, [] { return EntryOwner(); });
  SharedCache& cache = shared_cache();
  const std::lock_guard lock(cache.mutex);
  owner.add(name);
  cache.entries.put(name, std::move(entry), bytes + kBytesPerEntry);
}

void SegmentCache::reset(size_t capacity) {
  SharedCache& cache = shared_cache();
  const std::lock_guard lock(cache.mutex);
  cache.entries = Entries(capacity);
}

}  // namespace quorvane
