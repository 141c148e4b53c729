#include "storage/aggregate/aggregate_spec.h"

#include <bit>

namespace quorvane {

PassingRows::PassingRows(const RowSelection& rows, const ComputeColumns& compute, SegmentReader& reader) : rows(rows) {
  if (!compute) return;
  for (ArrayPtr& values : compute(reader, rows)) computed.push_back(std::make_shared<const Chunk>(std::move(values)));
}

AggregateInput::AggregateInput(const AggregateSpec& spec) : spec_(&spec) {
  if (spec.condition) condition_.emplace(*spec.condition);
}

AggregateInput::Reader::Reader(const AggregateInput& input, SegmentReader& reader) : spec_(input.spec()) {
  if (input.condition_) condition_ = input.condition_->on(reader);
  const auto* stored = std::get_if<StoredColumn>(&spec_.input);
  if (!stored) return;
  stored_ = reader.chunk(stored->column);
  patch_ = reader.view().column_patch(stored->column);
  if (patch_) patched_ = std::make_shared<const Chunk>(patch_->values);
}

void AggregateInput::Reader::read(const PassingRows& passing, int64_t first, ValueBlock& block) const {
  read(passing, first, spec_.needs.reads_values(), block);
}

void AggregateInput::Reader::read(const PassingRows& passing, int64_t first, bool with_values,
                                  ValueBlock& block) const {
  const RowSelection rows = block_at(passing.rows, first);
  const auto read_chunk = with_values ? &ValueBlock::read : &ValueBlock::read_nulls;
  if (stored_) {
    (block.*read_chunk)(*stored_, rows);
    if (patch_) for_each_patch(*patch_, rows, [&](int64_t i, uint32_t cell) { block.replace(i, *patched_, cell); });
  } else if (const auto* computed = std::get_if<ComputedColumn>(&spec_.input)) {
    (block.*read_chunk)(*passing.computed[computed->position], {first, rows.count});
  } else if (!with_values) {
    block.reset(rows.count);
  } else if (const auto* integer = std::get_if<int64_t>(&spec_.input)) {
    block.fill(*integer, rows.count);
  } else {
    block.fill(std::bit_cast<uint64_t>(std::get<double>(spec_.input)), rows.count);
  }

  if (condition_.match == ZoneMatch::all) return;
  BlockBits matches;
  condition_.passes(rows, matches);
  if (spec_.is_zero_otherwise) return block.zero_unless(matches);
  block.null_unless(matches);
}

bool AggregateInput::Reader::has_nulls(const PassingRows& passing) const {
  const auto* computed = std::get_if<ComputedColumn>(&spec_.input);
  const Chunk* chunk = computed ? passing.computed[computed->position].get() : stored_.get();
  const bool is_null_otherwise = spec_.condition && !spec_.is_zero_otherwise;
  if (!is_null_otherwise && !patch_ && !(chunk && chunk->has_nulls())) return false;
  ValueBlock block;
  for (int64_t first = 0; first < passing.rows.count && !block.has_nulls(); first += ValueBlock::kMostRows)
    read(passing, first, false, block);
  return block.has_nulls();
}

int64_t AggregateInput::Reader::count_matches(const RowSelection& rows) const {
  if (condition_.match != ZoneMatch::some) return condition_.match == ZoneMatch::all ? rows.count : 0;
  int64_t count = 0;
  for (int64_t first = 0; first < rows.count; first += ValueBlock::kMostRows) {
    BlockBits matches;
    condition_.passes(block_at(rows, first), matches);
    count += count_bits(matches.data(), ValueBlock::kMostRows);
  }
  return count;
}

}  // namespace quorvane
