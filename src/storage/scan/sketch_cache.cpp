#include "storage/scan/sketch_cache.h"

#include <unistd.h>

#include "base/error.h"
#include "storage/format/stored_values.h"

namespace quorvane {
namespace {

QueryMemoryBudget& budget_of_process() {
  static QueryMemoryBudget budget{.limit = static_cast<uint64_t>(sysconf(_SC_PHYS_PAGES)) * sysconf(_SC_PAGESIZE) / 8};
  return budget;
}

std::unique_ptr<SketchCache::Entry> make_entry(const VectorBlock& block, const Chunk& chunk, const Column& column,
                                               CallContext& context) {
  MemoryCharge charge(budget_of_process());
  charge.add(VectorSketch::bytes_for(block) + (chunk.is_decompressed() ? block.data.size() : 0));
  ChunkPtr decompressed;
  if (chunk.is_decompressed())
    decompressed = std::make_shared<Chunk>(chunk.to_arrow({0, chunk.rows()}, stored_type(column)), column);
  return std::make_unique<SketchCache::Entry>(std::move(charge), VectorSketch(block, context), std::move(decompressed));
}

}  // namespace

SketchCache& SketchCache::of(const Segment& segment, int column) {
  return *segment.derived<std::unique_ptr<SketchCache>>(column, [] { return std::make_unique<SketchCache>(); });
}

const SketchCache::Entry* SketchCache::record_miss(size_t queries, const VectorBlock& block, const Chunk& chunk,
                                                   const Column& column, CallContext& context) {
  // Sketching floats costs about three scans, which a single query would not win back. Sketching codes costs one.
  const size_t worthwhile = stores_floats(block.codec) ? 2 : 1;
  if ((missed_queries_ += queries) < worthwhile || is_claimed_.exchange(true)) return find();
  try {
    entry_ = make_entry(block, chunk, column, context).release();
  } catch (const Error& error) {
    is_claimed_ = false;
    if (error.kind() != ErrorKind::out_of_memory) throw;
  }
  return find();
}

}  // namespace quorvane
