// How grouping and joins cut their work. No result depends on these sizes, but for the order of the rows of several
// inner joins. Tests show that by making them tiny.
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
  size_t unplanned_rows;  // Up to this many rows, key filters and a better order cost a join more than they save.
};

const WorkSizes& work_sizes();

/// Switches the whole process to tiny sizes, or back. Tests use it, between queries.
void use_tiny_work_sizes(bool tiny);

}  // namespace quorvane
