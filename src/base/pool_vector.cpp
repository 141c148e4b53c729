// Arrow's pool gives its free pages back to the system after about a second, and faulting them in again costs a third
// of a large GROUP BY. So freed large blocks are kept in free lists of bounded total size, for the next query.
//
// Small blocks come from the C++ heap. The pool asks for huge pages, and clearing those for a few kilobytes on each
// worker costs the first query of a process milliseconds.

#include "base/pool_vector.h"

#include <arrow/memory_pool.h>

#include <algorithm>
#include <bit>
#include <map>
#include <mutex>

#include "base/error.h"
#include "base/fork.h"

namespace quorvane {
namespace {

constexpr size_t kCachedBytes = size_t{256} << 20;
constexpr size_t kSmallestPoolBlock = 32 << 10;
constexpr std::align_val_t kPoolAlignment{arrow::kDefaultBufferAlignment};

bool is_cached_size([[maybe_unused]] size_t bytes) {
#ifdef __SANITIZE_ADDRESS__
  return false;
#else
  return bytes <= kCachedBytes / 2;
#endif
}

/// Rounds up to a size class; there are eight between two powers of two.
size_t size_class(size_t bytes) {
  const size_t step = std::bit_floor(bytes) / 8;
  return (bytes + step - 1) / step * step;
}

void* allocate(size_t bytes) {
  uint8_t* memory;
  check(arrow::default_memory_pool()->Allocate(bytes, &memory));
  return memory;
}

void release(void* memory, size_t bytes) { arrow::default_memory_pool()->Free(static_cast<uint8_t*>(memory), bytes); }

class BlockCache {
 public:
  void* take(size_t bytes) {
    std::unique_lock lock(mutex_);
    Stack& stack = stacks_[bytes];
    stack.last_requested = ++clock_;
    if (stack.top) return pop(stack, bytes);
    lock.unlock();
    return allocate(bytes);
  }

  /// When the cache is full, releases blocks of the size class that was requested least recently.
  void put(void* memory, size_t bytes) {
    const std::lock_guard lock(mutex_);
    Stack& stack = stacks_[bytes];
    stack.top = ::new (memory) Block{stack.top};
    for (held_ += bytes; held_ > kCachedBytes;) {
      auto age = [](const auto& entry) { return entry.second.top ? entry.second.last_requested : UINT64_MAX; };
      auto& [size, coldest] = *std::ranges::min_element(stacks_, {}, age);
      release(pop(coldest, size), size);
    }
  }

 private:
  struct Block {
    Block* below;
  };

  struct Stack {
    Block* top = nullptr;
    uint64_t last_requested = 0;
  };

  void* pop(Stack& stack, size_t bytes) {
    held_ -= bytes;
    return std::exchange(stack.top, stack.top->below);
  }

  std::mutex mutex_;  // Guards all members below.
  std::map<size_t, Stack> stacks_;
  size_t held_ = 0;
  uint64_t clock_ = 0;
};

BlockCache& block_cache() {
  static BlockCache* current = [] {
    after_fork([] { current = new BlockCache; });
    return new BlockCache;
  }();
  return *current;
}

}  // namespace

void* allocate_from_pool(size_t bytes) {
  if (bytes < kSmallestPoolBlock) return ::operator new(bytes, kPoolAlignment);
  return is_cached_size(bytes) ? block_cache().take(size_class(bytes)) : allocate(bytes);
}

void return_to_pool(void* memory, size_t bytes) noexcept {
  if (bytes < kSmallestPoolBlock)
    ::operator delete(memory, kPoolAlignment);
  else if (is_cached_size(bytes))
    block_cache().put(memory, size_class(bytes));
  else
    release(memory, bytes);
}

}  // namespace quorvane
