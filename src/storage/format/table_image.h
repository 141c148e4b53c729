// One state of a table file: header, row groups, footer. No byte that a header has named is written again, so an
// image stays valid whatever happens to the file afterwards. It is immutable and shared by all readers.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "base/file.h"
#include "storage/format/file_footer.h"
#include "storage/format/file_header.h"
#include "storage/format/segment.h"

namespace quorvane {

struct TableImage {
  Path path;
  FileStamp stamp;
  BufferPtr map;  // The mapping, which reaches beyond the end of the file.
  TableFileHeader header;
  V4Footer footer;                   // Its schema knows the dimensions of the stored vectors.
  std::vector<SegmentPtr> segments;  // One for each entry of `footer.row_groups`, also for empty ones.
};

using ImagePtr = std::shared_ptr<const TableImage>;

/// Reads header and footer, or throws. What is unchanged since `earlier` is shared with it: mapping and segments.
ImagePtr open_table_file(const Path&, const ImagePtr& earlier = nullptr);

/// Opens a file whose header got ahead of its data in a power cut, as of its last complete footer, or returns null if
/// there is none. The image has a header that matches that footer, without flags for side files; the file is unchanged.
ImagePtr open_at_last_whole_footer(const Path&);

/// Returns the image of groups that a writer has put into `file`, before the header names them.
ImagePtr make_table_image(const Path&, const File& file, const TableFileHeader&, V4Footer, const ImagePtr& earlier);

/// Takes the pages of the file out of the resident set of this process. The image stays valid.
void evict_pages(const TableImage&);

/// Reads the header as it is now. One that is just being written may look damaged: without the lock, try again.
TableFileHeader read_file_header(const File&);

}  // namespace quorvane
