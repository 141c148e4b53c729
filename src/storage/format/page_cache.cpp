#include "storage/format/page_cache.h"

#include "base/fork.h"

namespace quorvane {

PageCache& PageCache::of_process() {
  // A forked child leaves the old one alone, since its mutex may be locked.
  static PageCache* cache = (after_fork([] { cache = new PageCache; }), new PageCache);
  return *cache;
}

PageCache::Page PageCache::find(const Segment* group, ReadPattern pattern) {
  std::lock_guard lock(mutex_);
  const Page* page = pattern == ReadPattern::point ? pages_.find(group) : pages_.peek(group);
  return page ? *page : nullptr;
}

void PageCache::add(const Segment* group, Page page, size_t bytes, ReadPattern pattern) {
  std::lock_guard lock(mutex_);
  if (pattern == ReadPattern::point) {
    pages_.put(group, std::move(page), bytes);
  } else {
    pages_.put_into_free_room(group, std::move(page), bytes);
  }
}

void PageCache::erase(const Segment* group) {
  std::lock_guard lock(mutex_);
  pages_.erase(group);
}

void PageCache::reset(size_t capacity) {
  std::lock_guard lock(mutex_);
  pages_ = BoundedCache<const Segment*, Page>(capacity);
}

PageCache::Statistics PageCache::statistics() {
  std::lock_guard lock(mutex_);
  return {pages_.weight(), decompressions_};
}

}  // namespace quorvane
