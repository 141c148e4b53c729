#include "base/arrow.h"

#include <arrow/buffer.h>

#include <bit>
#include <cstring>

#include "base/error.h"

namespace quorvane {

BufferPtr allocate_buffer(size_t bytes) {
  // In this range, Arrow's allocator gives each thread megabytes for each size class that it uses. The columns of
  // morsels come in all sizes, so rounding them to a few classes saves both memory and page faults.
  constexpr size_t kFewestRounded = 64 << 10, kMostRounded = 512 << 10;
  if (bytes < kFewestRounded || bytes > kMostRounded) return take(arrow::AllocateBuffer(static_cast<int64_t>(bytes)));
  std::unique_ptr<arrow::ResizableBuffer> buffer = take(arrow::AllocateResizableBuffer(std::bit_ceil(bytes)));
  check(buffer->Resize(bytes, /*shrink_to_fit=*/false));
  std::memset(buffer->mutable_data() + bytes, 0, -bytes % arrow::kDefaultBufferAlignment);  // Arrow's usual padding.
  return buffer;
}

void* writable_bytes(const BufferPtr& buffer) { return buffer->mutable_data(); }

}  // namespace quorvane
