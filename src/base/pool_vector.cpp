// Arrow's pool gives its free pages back to the system after about a second, and fetching them anew costs a third of
// a large grouping. So large blocks that are returned stay on a shelf of bounded size, for the next query.

#include "base/pool_vector.h"

#include <arrow/memory_pool.h>

#include <algorithm>
#include <bit>
#include <map>
#include <mutex>

#include "base/error.h"
#include "base/parallel.h"

namespace quorvane {
namespace {

constexpr size_t kShelfBytes = size_t{256} << 20;

bool belongs_on_shelf([[maybe_unused]] size_t bytes) {
#ifdef __SANITIZE_ADDRESS__
  return false;
#else
  return bytes >= 32 << 10 && bytes <= kShelfBytes / 2;
#endif
}

/// Rounds up to one of eight sizes between two powers of two.
size_t shelf_size(size_t bytes) {
  const size_t step = std::bit_floor(bytes) / 8;
  return (bytes + step - 1) / step * step;
}

void* allocate(size_t bytes) {
  uint8_t* memory;
  check(arrow::default_memory_pool()->Allocate(bytes, &memory));
  return memory;
}

void release(void* memory, size_t bytes) { arrow::default_memory_pool()->Free(static_cast<uint8_t*>(memory), bytes); }

class Shelf {
 public:
  void* take(size_t bytes) {
    std::unique_lock lock(mutex_);
    Stack& stack = stacks_[bytes];
    stack.last_wanted = ++clock_;
    if (stack.top) return pop(stack, bytes);
    lock.unlock();
    return allocate(bytes);
  }

  /// Makes room by releasing the blocks of the size that has been unwanted for longest.
  void put(void* memory, size_t bytes) {
    const std::lock_guard lock(mutex_);
    Stack& stack = stacks_[bytes];
    stack.top = ::new (memory) Block{stack.top};
    for (held_ += bytes; held_ > kShelfBytes;) {
      auto age = [](const auto& entry) { return entry.second.top ? entry.second.last_wanted : UINT64_MAX; };
      auto& [size, unwanted] = *std::ranges::min_element(stacks_, {}, age);
      release(pop(unwanted, size), size);
    }
  }

 private:
  struct Block {
    Block* below;
  };

  struct Stack {
    Block* top = nullptr;
    uint64_t last_wanted = 0;
  };

  void* pop(Stack& stack, size_t bytes) {
    held_ -= bytes;
    return std::exchange(stack.top, stack.top->below);
  }

  std::mutex mutex_;
  std::map<size_t, Stack> stacks_;
  size_t held_ = 0;
  uint64_t clock_ = 0;
};

Shelf& shelf() {
  static Shelf* current = [] {
    after_fork([] { current = new Shelf; });
    return new Shelf;
  }();
  return *current;
}

}  // namespace

void* allocate_from_pool(size_t bytes) {
  return belongs_on_shelf(bytes) ? shelf().take(shelf_size(bytes)) : allocate(bytes);
}

void return_to_pool(void* memory, size_t bytes) noexcept {
  belongs_on_shelf(bytes) ? shelf().put(memory, shelf_size(bytes)) : release(memory, bytes);
}

}  // namespace quorvane
