#include "base/stack.h"

#include <pthread.h>

#include <algorithm>
#include <cstdint>

#include "base/error.h"

namespace quorvane {
namespace {

constexpr size_t kReserve = 256 << 10;

/// Returns the address below which the stack of the calling thread must not grow.
uintptr_t lowest_address_in_use() {
  void* lowest = nullptr;
  size_t size = 0;
  pthread_attr_t attributes;
  if (pthread_getattr_np(pthread_self(), &attributes) != 0) return 0;
  pthread_attr_getstack(&attributes, &lowest, &size);
  pthread_attr_destroy(&attributes);
  return reinterpret_cast<uintptr_t>(lowest) + std::min(kReserve, size / 8);
}

}  // namespace

bool has_stack_room() {
  thread_local const uintptr_t lowest = lowest_address_in_use();
  return reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) >= lowest;
}

void check_stack_room() {
  if (!has_stack_room()) throw Error{ErrorKind::invalid_input, "Statement is nested too deeply"};
}

}  // namespace quorvane
