#include "storage/format/table_image.h"

#include <arrow/buffer.h>

#include <unordered_map>

#include "base/error.h"
#include "storage/format/blob_store.h"
#include "storage/format/row_group.h"

namespace quorvane {
namespace {

/// A mapping that reaches beyond the end of its file, so that it still serves when the file has grown. Otherwise every
/// append would map the file once more, and the segments of each would keep their mapping alive.
class MappedFile : public arrow::Buffer {
 public:
  /// `outgrown` is the previous mapping of the same file, or null.
  MappedFile(const File& file, uint64_t size, const BufferPtr& outgrown)
      : arrow::Buffer(nullptr, 0), mapping_(file, 2 * size + (1 << 20)) {
    data_ = reinterpret_cast<const uint8_t*>(mapping_.bytes().data());
    size_ = capacity_ = mapping_.bytes().size();
    if (!outgrown) return;
    outgrown_ = static_cast<const MappedFile&>(*outgrown).outgrown_;
    outgrown_.push_back(outgrown);
  }

  void evict() const {
    mapping_.evict();
    for (const auto& earlier : outgrown_)
      if (BufferPtr in_use = earlier.lock()) static_cast<const MappedFile&>(*in_use).mapping_.evict();
  }

 private:
  Mapping mapping_;
  std::vector<std::weak_ptr<arrow::Buffer>> outgrown_;  // Older segments still read through these.
};

/// Starts an image, and forgets `earlier` unless this is its file, grown or not.
std::shared_ptr<TableImage> map_file(const Path& path, const File& file, const TableFileHeader& header,
                                     const TableImage*& earlier) {
  const FileStamp stamp = file.stamp();
  if (earlier && !(earlier->stamp.same_file(stamp) && earlier->stamp.size <= stamp.size &&
                   earlier->header.created_secs == header.created_secs)) {
    earlier = nullptr;
  }
  const bool still_covers = earlier && static_cast<uint64_t>(earlier->map->size()) >= stamp.size;
  BufferPtr map =
      still_covers ? earlier->map : std::make_shared<MappedFile>(file, stamp.size, earlier ? earlier->map : nullptr);
  return std::make_shared<TableImage>(path, stamp, std::move(map), header);
}

void open_segments(TableImage& image, const TableImage* earlier) {
  std::unordered_map<uint64_t, size_t> earlier_by_offset;
  for (size_t i = 0; earlier && i < earlier->segments.size(); ++i) {
    earlier_by_offset[earlier->footer.row_groups[i].offset] = i;
  }
  const auto blobs = std::make_shared<const BlobStore>(image.path);
  for (const RowGroupMeta& group : image.footer.row_groups) {
    auto known = earlier_by_offset.find(group.offset);
    if (known != earlier_by_offset.end() && earlier->footer.row_groups[known->second] == group) {
      image.segments.push_back(earlier->segments[known->second]);
    } else {
      BufferPtr bytes = arrow::SliceBuffer(image.map, group.offset, group.length);
      image.segments.push_back(open_row_group(std::move(bytes), group, image.footer.schema, blobs));
    }
  }
}

/// Returns the dimension in the first group that has vectors in the column. Opening reads nothing else of any group.
uint32_t stored_dimension(const TableImage& image, int column) {
  struct Dimension {
    uint32_t value;
  };
  for (const SegmentPtr& segment : image.segments) {
    auto read = [&] { return Dimension{segment->chunk(column)->layout().dimension}; };
    if (uint32_t dimension = segment->derived<Dimension>(column, read).value) return dimension;
  }
  return 0;
}

ImagePtr finish_image(std::shared_ptr<TableImage> image, V4Footer footer, const TableImage* earlier) {
  image->footer = std::move(footer);
  open_segments(*image, earlier);
  auto schema = std::make_shared<TableSchema>(*image->footer.schema);
  for (int i = 0; Column & column : schema->columns) {
    column.dimension = is_vector(column.type) ? stored_dimension(*image, i) : 0;
    ++i;
  }
  const bool is_unchanged = earlier && *earlier->footer.schema == *schema;
  image->footer.schema = is_unchanged ? earlier->footer.schema : std::move(schema);
  return image;
}

std::string_view bytes_of(const TableImage& image) { return {image.map->data_as<char>(), image.stamp.size}; }

}  // namespace

void evict_pages(const TableImage& image) { static_cast<const MappedFile&>(*image.map).evict(); }

TableFileHeader read_file_header(const File& file) {
  char bytes[kFileHeaderSize];
  return parse_file_header({bytes, file.read_into(0, bytes, sizeof bytes)});
}

ImagePtr open_table_file(const Path& path, const ImagePtr& earlier_image) {
  // The length is taken after the header: by then the file holds all that this header names.
  const File file(path, File::Mode::read);
  const TableFileHeader header = read_file_header(file);
  const TableImage* earlier = earlier_image.get();
  std::shared_ptr<TableImage> image = map_file(path, file, header, earlier);
  if (header.footer_offset == 0) {
    throw Error{ErrorKind::invalid_data, "Unsupported legacy file format (V3). Please re-create the table."};
  }
  if (header.footer_offset < kFileHeaderSize || header.footer_offset > image->stamp.size) {
    throw Error{ErrorKind::invalid_data, "Corrupt Vrel file: invalid footer offset"};
  }
  V4Footer footer = parse_v4_footer(bytes_of(*image).substr(header.footer_offset));
  validate_header_against_footer(header, footer);
  return finish_image(std::move(image), std::move(footer), earlier);
}

ImagePtr open_at_last_whole_footer(const Path& path) {
  const File file(path, File::Mode::read);
  const TableImage* earlier = nullptr;
  std::shared_ptr<TableImage> image = map_file(path, file, read_file_header(file), earlier);
  const std::optional<uint64_t> offset = last_whole_footer(bytes_of(*image));
  if (!offset) return nullptr;
  V4Footer footer = parse_v4_footer(bytes_of(*image).substr(*offset));
  image->header = header_for(image->header, footer, *offset);
  image->header.flags &= kCodecFlags;
  return finish_image(std::move(image), std::move(footer), earlier);
}

ImagePtr make_table_image(const Path& path, const File& file, const TableFileHeader& header, V4Footer footer,
                          const ImagePtr& earlier_image) {
  const TableImage* earlier = earlier_image.get();
  std::shared_ptr<TableImage> image = map_file(path, file, header, earlier);
  return finish_image(std::move(image), std::move(footer), earlier);
}

}  // namespace quorvane
