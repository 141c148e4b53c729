// A vector for large scratch memory. Up to 256 MB of its pages stay mapped from one query to the next,
// and growing it leaves numbers uninitialised.
#pragma once

#include <cstddef>
#include <new>
#include <utility>
#include <vector>

namespace quorvane {

void* allocate_from_pool(size_t bytes);
void return_to_pool(void* memory, size_t bytes) noexcept;

template <class T>
struct PoolAllocator {
  using value_type = T;

  PoolAllocator() = default;
  template <class Other>
  PoolAllocator(const PoolAllocator<Other>&) {}

  T* allocate(size_t count) { return static_cast<T*>(allocate_from_pool(count * sizeof(T))); }
  void deallocate(T* memory, size_t count) noexcept { return_to_pool(memory, count * sizeof(T)); }
  void construct(T* place) { ::new (place) T; }

  bool operator==(const PoolAllocator&) const = default;
};

template <class T>
using PoolVector = std::vector<T, PoolAllocator<T>>;

}  // namespace quorvane
