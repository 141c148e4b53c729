// Roughly how many bytes values take, for deciding how much to hold or to write at once. It costs no pass over rows.
#pragma once

#include <cstdint>

#include "base/arrow.h"
#include "data/value.h"

namespace quorvane {

uint64_t bytes_in(const Value&);
uint64_t bytes_in(const arrow::Array&);
uint64_t bytes_in(const arrow::RecordBatch&);

}  // namespace quorvane
