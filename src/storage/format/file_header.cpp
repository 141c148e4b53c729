#include "storage/format/file_header.h"

#include "base/bytes.h"
#include "base/error.h"

namespace quorvane {
namespace {

constexpr std::string_view kMagic{"VRELV3\0\0", 8};
constexpr size_t kReservedBytes = 24;

}  // namespace

std::string serialize_file_header(const TableFileHeader& header) {
  ByteWriter out;
  out.bytes(kMagic);
  out.write<uint32_t>(header.version);
  out.write<uint32_t>(header.flags);
  out.write<uint64_t>(header.live_rows);
  out.write<uint32_t>(header.column_count);
  out.write<uint32_t>(header.rows_per_row_group);
  out.zeros(kReservedBytes);
  out.write<uint64_t>(header.created_secs);
  out.write<uint64_t>(header.modified_secs);
  out.write<uint32_t>(crc32(out.view()));
  out.write<uint64_t>(header.footer_offset);
  out.write<uint32_t>(header.row_group_count);
  out.zeros(kFileHeaderSize - out.size());
  return out.finish();
}

TableFileHeader parse_file_header(std::string_view bytes) {
  if (bytes.empty()) throw Error{ErrorKind::invalid_data, "Empty file"};
  if (bytes.size() < kFileHeaderSize) {
    throw Error{ErrorKind::invalid_data, "Read past EOF: offset=0, len=", kFileHeaderSize,
                ", file_size=", bytes.size()};
  }
  ByteReader in(bytes, {});
  if (in.bytes(kMagic.size()) != kMagic) throw Error{ErrorKind::invalid_data, "Invalid file magic"};
  TableFileHeader header;
  header.version = in.read<uint32_t>();
  header.flags = in.read<uint32_t>();
  header.live_rows = in.read<uint64_t>();
  header.column_count = in.read<uint32_t>();
  header.rows_per_row_group = in.read<uint32_t>();
  in.bytes(kReservedBytes);
  header.created_secs = in.read<uint64_t>();
  header.modified_secs = in.read<uint64_t>();
  const uint32_t checksum = crc32(bytes.substr(0, in.position()));
  if (in.read<uint32_t>() != checksum) throw Error{ErrorKind::invalid_data, "Header checksum mismatch"};
  header.footer_offset = in.read<uint64_t>();
  header.row_group_count = in.read<uint32_t>();
  return header;
}

}  // namespace quorvane
