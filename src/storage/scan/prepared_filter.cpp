#include "storage/scan/prepared_filter.h"

#include <arrow/util/bitmap_ops.h>

#include <algorithm>

#include "storage/scan/segment_reader.h"

namespace quorvane {
namespace {

bool is_empty(const BlockBits& bits) { return std::ranges::all_of(bits, std::logical_not()); }

void clear_bits(BlockBits& bits, const BlockBits& cleared) {
  for (size_t i = 0; i < bits.size(); ++i) bits[i] &= ~cleared[i];
}

SegmentFilter all_of(std::vector<SegmentFilter> parts) {
  return {ZoneMatch::some, [parts = std::move(parts)](const RowSelection& block, BlockBits& bits) {
            for (const SegmentFilter& part : parts)
              if (!is_empty(bits)) part.narrow(block, bits);
          }};
}

/// Evaluates each part only for the rows that no earlier part has passed.
SegmentFilter any_of(std::vector<SegmentFilter> parts) {
  return {ZoneMatch::some, [parts = std::move(parts)](const RowSelection& block, BlockBits& bits) {
            BlockBits failed = bits;
            for (const SegmentFilter& part : parts) {
              if (is_empty(failed)) return;
              BlockBits passed = failed;
              part.narrow(block, passed);
              clear_bits(failed, passed);
            }
            clear_bits(bits, failed);
          }};
}

SegmentFilter join_parts(Filter::Needs needs, std::span<const PreparedPredicate> parts, SegmentReader& reader) {
  const bool all = needs == Filter::Needs::all;
  std::vector<SegmentFilter> undecided;
  for (const PreparedPredicate& part : parts) {
    SegmentFilter filter = part(reader);
    if (filter.match == (all ? ZoneMatch::none : ZoneMatch::all)) return filter;
    if (filter.match == ZoneMatch::some) undecided.push_back(std::move(filter));
  }
  if (undecided.empty()) return {all ? ZoneMatch::all : ZoneMatch::none};
  if (undecided.size() == 1) return std::move(undecided[0]);
  return all ? all_of(std::move(undecided)) : any_of(std::move(undecided));
}

bool is_text_predicate(const ColumnPredicate& test) {
  return std::holds_alternative<Range<std::string>>(test.accepted) ||
         std::holds_alternative<OneOf<std::string>>(test.accepted) || std::holds_alternative<TextMatch>(test.accepted);
}

/// Puts text predicates last, since they cost by the row and skip the rows that have failed already.
PreparedPredicate prepare(const Filter& filter) {
  std::vector<PreparedPredicate> parts;
  for (const ColumnPredicate& test : filter.tests)
    if (!is_text_predicate(test)) parts.push_back(prepare_predicate(test));
  for (const Filter& part : filter.parts) parts.push_back(prepare(part));
  for (const ColumnPredicate& test : filter.tests)
    if (is_text_predicate(test)) parts.push_back(prepare_predicate(test));
  return [needs = filter.needs, parts = std::move(parts)](SegmentReader& reader) {
    return join_parts(needs, parts, reader);
  };
}

SegmentFilter live_rows(const uint64_t* deleted) {
  return {ZoneMatch::some, [deleted](const RowSelection& block, BlockBits& bits) {
            BlockBits gone{};
            if (block.selected)
              write_bits(gone.data(), block.count, [&](size_t i) { return get_bit(deleted, block[i]); });
            else
              arrow::internal::CopyBitmap(reinterpret_cast<const uint8_t*>(deleted), block.first, block.count,
                                          reinterpret_cast<uint8_t*>(gone.data()), 0);
            clear_bits(bits, gone);
          }};
}

}  // namespace

void SegmentFilter::passes(const RowSelection& block, BlockBits& bits) const {
  bits = {};
  if (match != ZoneMatch::none) set_all_bits(bits.data(), block.count);
  if (match == ZoneMatch::some) narrow(block, bits);
}

PreparedFilter::PreparedFilter(const Filter& filter) {
  if (!filter.passes_every_row()) prepared_ = prepare(filter);
}

SegmentFilter PreparedFilter::on(SegmentReader& reader) const {
  SegmentFilter filter = prepared_ ? prepared_(reader) : SegmentFilter{};
  const uint64_t* deleted = reader.view().deleted();
  if (!deleted || filter.match == ZoneMatch::none) return filter;
  if (filter.match == ZoneMatch::all) return live_rows(deleted);
  return all_of({live_rows(deleted), std::move(filter)});
}

}  // namespace quorvane
