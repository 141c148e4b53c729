// How grouping and joins cut their work. No result depends on these sizes, which tests show by
// making them tiny.
#pragma once

#include <cstddef>

namespace quorvane {

struct WorkSizes {
  size_t first_wave_pieces;  // Are read before anything is known about a stream.
  size_t most_wave_pieces;
  size_t wave_keys;       // Bound the scratch memory of grouping.
  size_t piece_keys;      // Bound what one piece adds to it. Only a join that multiplies rows gives more.
  size_t partition_keys;  // Are worth a partition of their own.
  size_t block_pairs;     // Are tested and gathered at a time.
};

const WorkSizes& work_sizes();

/// Switches the whole process to tiny sizes, or back. Tests use it, between queries.
void use_tiny_work_sizes(bool tiny);

}  // namespace quorvane
