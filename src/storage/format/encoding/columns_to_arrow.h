// Decodes rows of many chunks into whole Arrow columns. Every value is decoded once, straight into its final buffer.
#pragma once

#include <span>
#include <vector>

#include "base/arrow.h"
#include "base/call_context.h"
#include "base/function_ref.h"
#include "storage/format/encoding/chunk.h"

namespace quorvane {

struct ChunkRows {
  ChunkPtr chunk;
  RowSelection rows;  // Its selection vector must outlive the call that it is given to.
};

/// Returns one array for each of `types`, which are as for Chunk::to_arrow. Text and bytes take their Large forms
/// from 2 GiB on. The arrays are the parts one after the other; part p has `part_rows[p]` rows, and `open_part(p)`,
/// called once in a pool task, gives them for each column. A decompressed group is released when its part is done.
std::vector<ArrayPtr> columns_to_arrow(std::span<const TypePtr> types, std::span<const int64_t> part_rows,
                                       FunctionRef<std::vector<ChunkRows>(size_t part)> open_part, CallContext&);

}  // namespace quorvane
