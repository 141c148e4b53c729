// Short names for Arrow's shared objects, and memory from Arrow's pool.
#pragma once

#include <arrow/type_fwd.h>

#include <memory>

namespace quorvane {

using ArrayPtr = std::shared_ptr<arrow::Array>;
using BatchPtr = std::shared_ptr<arrow::RecordBatch>;
using BufferPtr = std::shared_ptr<arrow::Buffer>;
using TypePtr = std::shared_ptr<arrow::DataType>;
using ArrowSchemaPtr = std::shared_ptr<arrow::Schema>;

/// Returns a writable buffer, aligned to 64 bytes and not initialised.
BufferPtr allocate_buffer(size_t bytes);

/// Returns the memory of a buffer from `allocate_buffer`, so that a header need not include Arrow's classes.
void* writable_bytes(const BufferPtr&);

}  // namespace quorvane
