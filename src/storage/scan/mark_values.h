// The vectorised loops that turn values and dictionary codes into the bits of a filter. They write whole words.
#pragma once

#include <cstdint>
#include <vector>

#include "storage/scan/value_set.h"

namespace quorvane {

/// These mark the values from `low` to `high`, which is not below `low`. The values need not be aligned.
/// Integers wrap around, so signed ones may be passed as unsigned.
void mark_within(const void* values, size_t count, uint32_t low, uint32_t high, uint64_t* bits);
void mark_within(const void* values, size_t count, uint64_t low, uint64_t high, uint64_t* bits);
void mark_within(const void* values, size_t count, double low, double high, uint64_t* bits);

/// Returns the test of a dictionary chunk that only reads codes, given whether each code is accepted. Codes below
/// `first_code` belong to NULL rows, and are not accepted.
ChunkTest test_codes(const Chunk&, std::vector<uint8_t> is_accepted, uint32_t first_code);

}  // namespace quorvane
