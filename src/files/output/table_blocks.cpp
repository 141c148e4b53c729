#include "files/output/table_blocks.h"

#include <arrow/record_batch.h>

#include <algorithm>

#include "data/byte_count.h"
#include "storage/scan/read.h"

namespace quorvane {
namespace {

Selection slice_of(const Selection& all, uint32_t offset, uint32_t count) {
  count = std::min(count, all.count - offset);
  if (all.selected.empty()) return {all.view, all.first + offset, count};
  return {all.view, all.first, count, {all.selected.begin() + offset, all.selected.begin() + offset + count}};
}

}  // namespace

TableBlocks::TableBlocks(const Snapshot& snapshot, CallContext& context)
    : scan_(snapshot, Filter{}, nullptr, context), columns_(all_columns(*snapshot.schema)) {}

ArrowSchemaPtr TableBlocks::schema() const { return schema_of_columns(*scan_.snapshot().schema, columns_); }

std::vector<Selection> TableBlocks::next(size_t count) {
  std::vector<Selection> blocks;
  while (blocks.size() < count) {
    if (taken_ < rest_.count) {
      // The width of rows is measured once for each call, which follows a table whose rows grow.
      if (blocks.empty()) block_rows_ = rows_per_block(slice_of(rest_, taken_, 16));
      taken_ += blocks.emplace_back(slice_of(rest_, taken_, block_rows_)).count;
    } else if (next_morsel_ < scan_.morsels().size()) {
      const Selection& morsel = scan_.morsels()[next_morsel_++];
      SegmentReader reader = scan_.reader(morsel);
      rest_ = scan_.passing(morsel, reader);
      taken_ = 0;
    } else {
      break;
    }
  }
  return blocks;
}

BatchPtr TableBlocks::read(std::span<const Selection> blocks) const {
  return gather(scan_.snapshot(), blocks, columns_, scan_.context());
}

uint32_t TableBlocks::rows_per_block(const Selection& sample) const {
  constexpr uint64_t kBlockBytes = 1 << 20, kMostRows = 16384;
  return std::clamp<uint64_t>(kBlockBytes * sample.count / bytes_in(*read({&sample, 1})), 1, kMostRows);
}

}  // namespace quorvane
