// How grouping and joins cut their work. No result depends on these sizes, which tests show by
// making them tiny.
#pragma once

#include <cstddef>

namespace quorvane {

struct WorkSizes {
  size_t first_round_morsels;  // Morsels that are read before anything is known about a stream.
  size_t max_round_morsels;
  size_t round_keys;      // Limits the scratch memory of grouping.
  size_t morsel_keys;     // Limits what one morsel adds to it. Only a join that multiplies rows gives more.
  size_t partition_keys;  // Keys that justify a partition of their own.
  size_t block_pairs;     // Join pairs that are tested and gathered at a time.
};

const WorkSizes& work_sizes();

/// Switches the whole process to tiny sizes, or back. Tests use it, between queries.
void use_tiny_work_sizes(bool tiny);

}  // namespace quorvane
