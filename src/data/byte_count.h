// Size estimates in bytes, for deciding how much to buffer or to write at once. They take constant time per column.
#pragma once

#include <cstdint>

#include "base/arrow.h"
#include "data/value.h"

namespace quorvane {

uint64_t bytes_in(const Value&);
uint64_t bytes_in(const arrow::Array&);
uint64_t bytes_in(const arrow::RecordBatch&);

}  // namespace quorvane
