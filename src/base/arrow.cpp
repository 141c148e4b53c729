#include "base/arrow.h"

#include <arrow/buffer.h>

#include "base/error.h"

namespace quorvane {

BufferPtr allocate_buffer(size_t bytes) { return take(arrow::AllocateBuffer(static_cast<int64_t>(bytes))); }

void* writable_bytes(const BufferPtr& buffer) { return buffer->mutable_data(); }

}  // namespace quorvane
