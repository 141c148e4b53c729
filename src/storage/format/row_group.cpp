#include "storage/format/row_group.h"

#include <arrow/array.h>
#include <arrow/buffer.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <atomic>

#include "base/bits.h"
#include "base/error.h"
#include "base/numbers.h"
#include "base/pool_vector.h"
#include "data/text_column.h"
#include "storage/format/blob_store.h"
#include "storage/format/encoding/chunk_write.h"
#include "storage/format/page_cache.h"

namespace quorvane {

/// The body of a group, decompressed if need be, with the chunks that have been opened in it.
struct GroupBody {
  RowGroupHead head;
  BufferPtr buffer;
  std::string_view ids;
  std::string_view deletions;
  size_t first_section;
  std::vector<Lazy<Chunk>> chunks;  // The ids come first.
};

namespace {

constexpr std::string_view kMagic = "VRLG";

/// Bounds the bytes of texts, of binaries, or of the descriptors of blobs.
uint64_t max_text_bytes(const arrow::Array& array, ColumnType type) {
  if (traits(type).physical != PhysicalType::bytes || array.null_count() == array.length()) return 0;
  if (array.type_id() == arrow::Type::STRUCT) {
    return max_text_bytes(*static_cast<const arrow::StructArray&>(array).field(0), ColumnType::binary);
  }
  return text_bytes(array) + (type == ColumnType::blob ? array.length() * kBlobDescriptorHeadSize : 0);
}

bool are_consecutive(std::span<const RowId> ids) {
  return std::ranges::adjacent_find(ids, [](RowId a, RowId b) { return number_of(a) + 1 != number_of(b); }) ==
         ids.end();
}

void write_section(const Chunk& values, const Column& column, const std::optional<ZoneMap>& zone, ByteCursor& out) {
  PoolVector<uint64_t> nulls(words_for_bits(values.rows()));
  values.read_nulls({0, values.rows()}, nulls.data());
  out.bytes({reinterpret_cast<const char*>(nulls.data()), divide_up(values.rows(), 8)});
  write_column_encoded(values, column, zone, out);
}

std::vector<BufferPtr> sections_of(const BufferPtr& body, const RowGroupMeta& meta) {
  const std::vector<uint32_t>& starts = meta.section_offsets;
  std::vector<BufferPtr> sections;
  for (size_t i = 0; i < starts.size(); ++i) {
    const int64_t end = i + 1 < starts.size() ? starts[i + 1] : body->size();
    sections.push_back(arrow::SliceBuffer(body, starts[i], end - starts[i]));
  }
  return sections;
}

class RowGroupSegment : public Segment {
 public:
  RowGroupSegment(BufferPtr group, RowGroupMeta meta, SchemaPtr schema, std::shared_ptr<const BlobStore> blobs)
      : Segment(meta.rows, meta.min_id, meta.max_id, schema->columns.size()),
        group_(std::move(group)),
        meta_(std::move(meta)),
        schema_(std::move(schema)),
        blobs_(std::move(blobs)) {}

  ~RowGroupSegment() override {
    if (was_decompressed_) PageCache::of_process().erase(this);
  }

  ChunkPtr chunk(int column, ReadPattern pattern) const override {
    if (rows() == 0 || column >= std::ssize(schema_->columns)) return std::make_shared<Chunk>(rows());
    std::shared_ptr<const GroupBody> body = open_body(pattern);
    const Chunk& chunk = body->chunks[column + 1].get(
        [&] { return column == kIdColumn ? open_ids(*body) : open_column(*body, column); });
    return {std::move(body), &chunk};
  }

  const ZoneMap* zone(int column) const override {
    if (column == kIdColumn) return Segment::zone(column);
    if (column >= std::ssize(schema_->columns) || !has_zone_map(type_of(column))) return nullptr;
    auto stored = std::ranges::find(meta_.zones, column, &ColumnZone::column);
    bool usable = stored != meta_.zones.end() && stored->zone.is_float == is_float(type_of(column));
    return usable ? &stored->zone : Segment::zone(column);
  }

  const uint64_t* stored_deletions() const override {
    if (meta_.deleted_count == 0) return nullptr;
    return deletions_.get([&] { return read_deletions(*open_body(ReadPattern::scan)); }).data();
  }

 private:
  ColumnType type_of(size_t column) const { return schema_->columns[column].type; }
  uint64_t bitmap_size() const { return divide_up(rows(), 8); }

  /// Keeps a mapped body for good. A decompressed one lives while the page cache or some reader holds it.
  std::shared_ptr<const GroupBody> open_body(ReadPattern pattern) const {
    const RowGroupHead& head = head_.get([&] { return parse_row_group_head(std::string_view(*group_)); });
    if (head.codec == BlockCodec::none) return mapped_body_.get([&] { return read_body(head); });
    PageCache& cache = PageCache::of_process();
    if (PageCache::Page cached = cache.find(this, pattern)) return cached;
    std::shared_ptr<const GroupBody> body = body_in_use_.load().lock();
    if (!body) {
      body_in_use_.store(body = read_body(head));
      was_decompressed_ = true;
      cache.count_decompression();
    }
    cache.add(this, body, body->buffer->size(), pattern);
    return body;
  }

  std::shared_ptr<const GroupBody> read_body(const RowGroupHead& head) const {
    BufferPtr buffer = decompress_block(head.codec, arrow::SliceBuffer(group_, kRowGroupHeadSize));
    ByteReader in(std::string_view(*buffer), "RG ID section truncated");
    std::string_view ids = in.bytes(head.implicit_ids ? 0 : rows(), sizeof(RowId));
    in.on_truncation("RG deletion vector truncated");
    std::string_view deletions = in.bytes(bitmap_size());
    return std::make_shared<GroupBody>(head, std::move(buffer), ids, deletions, in.position(),
                                       std::vector<Lazy<Chunk>>(schema_->columns.size() + 1));
  }

  std::vector<uint64_t> read_deletions(const GroupBody& body) const {
    std::vector<uint64_t> bits(words_for_bits(rows()));
    std::memcpy(bits.data(), body.deletions.data(), body.deletions.size());
    if (rows() % 64) bits.back() &= (uint64_t{1} << rows() % 64) - 1;
    return bits;
  }

  StoredChunk stored_chunk(const GroupBody& body, ColumnType type, const char* nulls, const ChunkLayout& layout) const {
    bool is_decompressed = body.head.codec != BlockCodec::none;
    return {body.buffer, is_decompressed, rows(), type, nulls, layout, type == ColumnType::blob ? blobs_ : nullptr};
  }

  Chunk open_ids(const GroupBody& body) const {
    ChunkLayout ids{.encoding = body.head.implicit_ids ? ChunkForm::sequence : ChunkForm::plain,
                    .count = rows(),
                    .values = body.ids,
                    .base = static_cast<int64_t>(min_id())};
    return Chunk(stored_chunk(body, ColumnType::int64, nullptr, ids));
  }

  /// Starts at the nearest section whose offset the footer records, and skips chunks from there.
  Chunk open_column(const GroupBody& body, size_t column) const {
    const std::string_view bytes(*body.buffer);
    size_t section = std::min(column + 1, meta_.section_offsets.size());
    size_t position = body.first_section;
    if (section > 0 && meta_.section_offsets[section - 1] + bitmap_size() <= bytes.size()) {
      position = meta_.section_offsets[--section];
    } else {
      section = 0;
    }
    for (; position + bitmap_size() <= bytes.size(); ++section) {
      ChunkLayout layout = parse_chunk(bytes.substr(position + bitmap_size()), type_of(section), body.head.tagged);
      if (section == column) return Chunk(stored_chunk(body, type_of(column), &bytes[position], layout));
      position += bitmap_size() + layout.size;
    }
    return Chunk(stored_chunk(body, type_of(column), nullptr, {}));
  }

  BufferPtr group_;
  RowGroupMeta meta_;
  SchemaPtr schema_;
  std::shared_ptr<const BlobStore> blobs_;
  Lazy<RowGroupHead> head_;
  Lazy<std::shared_ptr<const GroupBody>> mapped_body_;
  mutable std::atomic<std::weak_ptr<const GroupBody>> body_in_use_;
  mutable std::atomic<bool> was_decompressed_ = false;
  Lazy<std::vector<uint64_t>> deletions_;
};

}  // namespace

std::string serialize_row_group_head(const RowGroupHead& head) {
  ByteWriter out;
  out.bytes(kMagic);
  out.write<uint32_t>(head.rows);
  out.write<uint32_t>(head.columns);
  out.write<RowId>(head.min_id);
  out.write<RowId>(head.max_id);
  out.write<BlockCodec>(head.codec);
  out.write<uint8_t>(head.tagged);
  out.write<uint8_t>(head.implicit_ids);
  out.write<uint8_t>(0);
  return out.finish();
}

RowGroupHead parse_row_group_head(std::string_view group) {
  if (group.size() < kRowGroupHeadSize || !group.starts_with(kMagic)) {
    throw Error{ErrorKind::invalid_data, "Corrupt Vrel file: the footer names a row group where there is none"};
  }
  ByteReader in(group.substr(kMagic.size()), {});
  return {in.read<uint32_t>(),   in.read<uint32_t>(),     in.read<RowId>(),       in.read<RowId>(),
          in.read<BlockCodec>(), in.read<uint8_t>() != 0, in.read<uint8_t>() == 1};
}

uint64_t max_body_size(const arrow::RecordBatch& batch, const TableSchema& schema) {
  const uint64_t rows = batch.num_rows();
  uint64_t size = rows * sizeof(RowId) + divide_up(rows, 8);
  for (int i = 1; const Column& column : schema.columns) {
    uint64_t text_bytes = i < batch.num_columns() ? max_text_bytes(*batch.column(i++), column.type) : 0;
    size += divide_up(rows, 8) + max_chunk_size(column, rows, text_bytes);
  }
  return size;
}

EncodedRowGroup encode_row_group(const arrow::RecordBatch& batch, const TableSchema& schema, RowGroupOptions options) {
  const uint64_t room = max_body_size(batch, schema);
  if (room > UINT32_MAX) {
    throw Error{ErrorKind::invalid_input, "A row of 4 GiB or more cannot be stored; use a BLOB column for such values"};
  }
  const auto rows = static_cast<uint32_t>(batch.num_rows());
  const std::span ids(batch.column_data(0)->GetValues<RowId>(1), rows);
  const auto [min_id, max_id] = std::ranges::minmax(ids);
  RowGroupHead head{rows, static_cast<uint32_t>(schema.columns.size()), min_id, max_id};
  RowGroupMeta meta{.rows = rows, .min_id = min_id, .max_id = max_id};
  head.implicit_ids = options.allow_implicit_ids && are_consecutive(ids);

  BufferPtr body = allocate_buffer(room);
  ByteCursor out(body->mutable_data_as<char>());
  if (!head.implicit_ids) out.bytes({reinterpret_cast<const char*>(ids.data()), ids.size_bytes()});
  std::memset(out.skip(divide_up(rows, 8)), 0, divide_up(rows, 8));
  for (size_t i = 0; const Column& column : schema.columns) {
    const Chunk values(batch.column(i + 1), column);
    std::optional<ZoneMap> zone = compute_zone_map(values);
    if (!zone && has_zone_map(column.type)) zone = ZoneMap{.is_float = is_float(column.type), .has_nulls = true};
    if (zone) meta.zones.push_back({static_cast<uint16_t>(i), *zone});
    meta.section_offsets.push_back(static_cast<uint32_t>(out.size()));
    write_section(values, column, zone, out);
    ++i;
  }

  body = arrow::SliceBuffer(body, 0, out.size());
  if (BufferPtr compressed = compress_block(options.codec, std::string_view(*body))) {
    body = std::move(compressed);
    head.codec = options.codec;
  }
  meta.length = kRowGroupHeadSize + body->size();
  return {head, {std::move(body)}, std::move(meta)};
}

bool can_replace_sections(std::string_view group, const RowGroupMeta& meta, std::span<const int> columns) {
  const RowGroupHead head = parse_row_group_head(group);
  const std::vector<uint32_t>& offsets = meta.section_offsets;
  return head.codec == BlockCodec::none && head.tagged && offsets.size() == head.columns &&
         std::ranges::max(columns) < std::ssize(offsets) && std::ranges::is_sorted(offsets) &&
         offsets.back() + kRowGroupHeadSize <= group.size();
}

EncodedRowGroup replace_sections(const BufferPtr& group, const RowGroupMeta& meta, std::span<const int> columns,
                                 const EncodedRowGroup& fresh) {
  const BufferPtr body = arrow::SliceBuffer(group, kRowGroupHeadSize);
  std::vector<BufferPtr> sections = sections_of(body, meta);
  const std::vector<BufferPtr> fresh_sections = sections_of(fresh.body[0], fresh.meta);
  for (size_t i = 0; i < columns.size(); ++i) sections[columns[i]] = fresh_sections[i];

  EncodedRowGroup next{parse_row_group_head(std::string_view(*group)), {}, meta};
  uint64_t size = next.body.emplace_back(arrow::SliceBuffer(body, 0, meta.section_offsets[0]))->size();
  for (size_t i = 0; i < sections.size(); ++i) {
    next.meta.section_offsets[i] = static_cast<uint32_t>(size);
    size += next.body.emplace_back(std::move(sections[i]))->size();
  }
  next.meta.length = kRowGroupHeadSize + size;

  std::vector<ColumnZone>& zones = next.meta.zones;
  std::erase_if(zones, [&](const ColumnZone& old) { return std::ranges::binary_search(columns, int{old.column}); });
  for (const auto& [i, zone] : fresh.meta.zones) zones.push_back({static_cast<uint16_t>(columns[i]), zone});
  std::ranges::sort(zones, {}, &ColumnZone::column);
  return next;
}

SegmentPtr open_row_group(BufferPtr group, RowGroupMeta meta, SchemaPtr schema,
                          std::shared_ptr<const BlobStore> blobs) {
  return std::make_shared<RowGroupSegment>(std::move(group), std::move(meta), std::move(schema), std::move(blobs));
}

}  // namespace quorvane
