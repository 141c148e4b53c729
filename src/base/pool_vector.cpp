#include "base/pool_vector.h"

#include <arrow/memory_pool.h>

#include "base/error.h"

namespace quorvane {

void* allocate_from_pool(size_t bytes) {
  uint8_t* memory;
  check(arrow::default_memory_pool()->Allocate(bytes, &memory));
  return memory;
}

void return_to_pool(void* memory, size_t bytes) noexcept {
  arrow::default_memory_pool()->Free(static_cast<uint8_t*>(memory), bytes);
}

}  // namespace quorvane
