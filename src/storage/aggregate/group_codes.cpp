#include "storage/aggregate/group_codes.h"

#include <arrow/array.h>
#include <arrow/type.h>

#include <algorithm>
#include <numeric>

#include "base/parallel.h"
#include "base/prefetch.h"
#include "base/rounds.h"
#include "data/array_writer.h"
#include "storage/format/segment_cache.h"
#include "storage/format/value_block.h"

namespace quorvane {
namespace {

/// A key with too many values shows that in its first segments, so the others need not be read.
constexpr size_t kFirstRoundSegments = 8;

SegmentCache::Key cache_key(const GroupKey& key) {
  const auto* function = std::get_if<ValueFunction>(&key.transform);
  return {key.column, function ? function->name : ""};
}

std::shared_ptr<const GroupCodeCache> cached_segment_codes(SegmentReader& reader, const GroupKey& key) {
  return SegmentCache::get<GroupCodeCache>(*reader.view().segment, cache_key(key), [&] {
    ChunkPtr chunk = reader.chunk(key.column);
    const auto* function = std::get_if<ValueFunction>(&key.transform);
    if (function && chunk->encoding() != ChunkForm::absent) {
      const TypePtr type = is_text(chunk->type()) ? arrow::utf8() : arrow::int64();
      chunk = std::make_shared<const Chunk>(function->apply(chunk->to_arrow({0, chunk->rows()}, type, true)));
    }
    ValueNumbering numbering;
    std::optional<std::vector<uint16_t>> codes = numbering.add(*chunk);
    return codes ? GroupCodeCache{std::move(numbering).values(), std::move(*codes)} : GroupCodeCache{};
  });
}

template <class Code>
void translate(Unaligned<Code> codes, const RowSelection& rows, const uint32_t* translation, uint32_t* __restrict out) {
  constexpr int64_t kStretch = 16;
  const char* first = codes.bytes + rows.first * sizeof(Code);
  auto translate_rows = [=, count = rows.count](auto row_at) {
    const Unaligned<Code> own(first);
    int64_t i = 0;
    for (; i + kStretch <= count; i += kStretch) {
      prefetch_ahead(first + row_at(i) * sizeof(Code));
      for (int64_t j = i; j < i + kStretch; ++j) out[j] = translation[own[row_at(j)]];
    }
    for (; i < count; ++i) out[i] = translation[own[row_at(i)]];
  };
  if (rows.selected) return translate_rows([selected = rows.selected](int64_t i) { return selected[i]; });
  translate_rows(std::identity());
}

size_t count_shared_members(const GroupKeyCache& earlier, const Snapshot& table) {
  auto is_same = [](const GroupKeyCache::Member& member, const SegmentView& view) {
    return member.segment.lock() == view.segment;
  };
  return std::ranges::mismatch(earlier.members, table.segments, is_same).in1 - earlier.members.begin();
}

/// Appends a member, and returns whether there was room for its values.
bool add_member(GroupKeyCache& cache, ValueNumbering& numbering, const SegmentView& view,
                const std::optional<SegmentCodes>& own) {
  auto table_codes = std::make_shared<std::vector<uint16_t>>(1, kNullCode);
  bool has_room = own.has_value();
  for (uint32_t code = 1; has_room && code <= own->size(); ++code) {
    const std::optional<uint16_t> table_code = numbering.add(own->value(code));
    has_room = table_code.has_value();
    table_codes->push_back(table_code.value_or(kNullCode));
  }
  const bool has_nulls = cache.has_nulls() || (own && own->has_nulls());
  cache.members.push_back({view.segment, std::move(table_codes), numbering.size(), has_nulls});
  return has_room;
}

/// Keeps the first `shared` members of an earlier numbering, and adds the table's other segments.
GroupKeyCache extend(const GroupKeyCache& earlier, size_t shared, const Snapshot& table, const GroupKey& key,
                     CallContext& context) {
  GroupKeyCache cache{.values = {}, .members = {earlier.members.begin(), earlier.members.begin() + shared}};
  ValueNumbering numbering(std::span(earlier.values).first(shared > 0 ? cache.members.back().values_so_far : 0));
  const std::span<const SegmentView> added = std::span(table.segments).subspan(shared);
  for (Rounds round(added.size(), kFirstRoundSegments); round && !cache.is_refused; round.advance()) {
    const std::span<const SegmentView> views = added.subspan(round.first(), round.size());
    const auto codes = map_ordered(context, views.size(), [&](size_t i) {
      SegmentReader reader(*table.schema, views[i], context);
      return SegmentCodes::open(reader, key);
    });
    for (size_t i = 0; i < views.size() && !cache.is_refused; ++i)
      cache.is_refused = !add_member(cache, numbering, views[i], codes[i]);
  }
  cache.values = std::move(numbering).values();
  return cache;
}

}  // namespace

std::optional<SegmentCodes> SegmentCodes::open(SegmentReader& reader, const GroupKey& key) {
  SegmentCodes codes;
  if (std::holds_alternative<PlainValue>(key.transform)) {
    codes.dictionary_ = reader.chunk(key.column);
    const ChunkLayout& layout = codes.dictionary_->layout();
    const bool is_text_dictionary = layout.encoding == ChunkForm::dictionary && layout.physical == PhysicalType::bytes;
    if (is_text_dictionary && codes.size() <= kMostCodedValues) return codes;
  }
  codes.dictionary_ = nullptr;
  codes.cached_ = cached_segment_codes(reader, key);
  return codes.cached_->codes.empty() ? std::nullopt : std::optional(codes);
}

bool SegmentCodes::has_nulls() const {
  return cached_ ? std::ranges::count(cached_->codes, kNullCode) > 0 : dictionary_->has_nulls();
}

void SegmentCodes::read(const RowSelection& rows, const uint32_t* translation, uint32_t* out) const {
  if (cached_) return translate<uint16_t>(cached_->codes.data(), rows, translation, out);
  const ChunkLayout& layout = dictionary_->layout();
  if (layout.width == 1)
    translate<uint8_t>(layout.values.data(), rows, translation, out);
  else if (layout.width == 2)
    translate<uint16_t>(layout.values.data(), rows, translation, out);
  else
    translate<uint32_t>(layout.values.data(), rows, translation, out);
  if (!dictionary_->has_nulls()) return;
  ValueBlock::Bits nulls;
  dictionary_->read_nulls(rows, nulls.data());
  for_each_set_bit(nulls.data(), rows.count, [&](size_t i) { out[i] = translation[kNullCode]; });
}

size_t GroupKeyCache::bytes() const {
  size_t bytes = bytes_of_values(values) + members.size() * sizeof(Member);
  for (const Member& member : members) bytes += member.table_codes->size() * sizeof(uint16_t);
  return bytes;
}

std::shared_ptr<const GroupKeyCache> cached_group_codes(const Snapshot& table, const GroupKey& key,
                                                        CallContext& context) {
  static const auto kEmpty = std::make_shared<const GroupKeyCache>();
  if (table.segments.empty()) return kEmpty;

  // Every later state of the table that can share any members starts with the same segment.
  const Segment& first = *table.segments.front().segment;
  auto cache = SegmentCache::find<GroupKeyCache>(first, cache_key(key));
  if (!cache) cache = kEmpty;
  const size_t shared = count_shared_members(*cache, table);
  const bool is_current = shared == cache->members.size() && (cache->is_refused || shared == table.segments.size());
  if (!is_current) cache = SegmentCache::put(first, cache_key(key), extend(*cache, shared, table, key, context));
  return cache->is_refused ? nullptr : cache;
}

std::optional<CodedTexts> CodedTexts::open(SegmentReader& reader, int column) {
  const SegmentView& view = reader.view();
  if (view.segment->rows() < 4 * kMostCodedValues || view.is_patched(column)) return std::nullopt;
  const ChunkPtr chunk = reader.chunk(column);
  if (chunk->encoding() != ChunkForm::plain || !is_text(chunk->type())) return std::nullopt;

  CodedTexts texts;
  texts.cached_ = cached_segment_codes(reader, {column});
  if (texts.cached_->codes.empty()) return std::nullopt;
  std::vector<uint32_t> codes(texts.cached_->values.size());
  std::iota(codes.begin(), codes.end(), 1);
  texts.entries_ = decode_values(texts.cached_->values, PhysicalType::bytes, codes);
  return texts;
}

ArrayPtr CodedTexts::values(const RowSelection& rows) const {
  static const TypePtr kType = arrow::dictionary(arrow::uint32(), arrow::utf8());
  FixedWriter<uint32_t> keys(arrow::uint32(), rows.count);
  for (int64_t i = 0; i < rows.count; ++i) {
    const uint16_t code = cached_->codes[rows[i]];
    keys[i] = code - 1;
    if (code == kNullCode) keys.set_null(i);
  }
  return std::make_shared<arrow::DictionaryArray>(kType, keys.finish(), entries_);
}

}  // namespace quorvane
