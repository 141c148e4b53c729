#include "storage/format/block_compression.h"

#include <arrow/buffer.h>
#include <arrow/util/compression.h>

#include "base/bytes.h"
#include "base/error.h"
#include "storage/format/encoding/bit_packing.h"

namespace quorvane {
namespace {

constexpr size_t kSmallestCompressedBody = 512;

std::unique_ptr<arrow::util::Codec> library_of(BlockCodec codec) {
  return take(arrow::util::Codec::Create(codec == BlockCodec::lz4 ? arrow::Compression::LZ4 : arrow::Compression::ZSTD,
                                         /*compression_level=*/1));
}

[[noreturn]] void refuse(BlockCodec codec, std::string_view reason) {
  throw Error{ErrorKind::invalid_data, codec == BlockCodec::lz4 ? "LZ4" : "Zstd", " decompress failed: ", reason};
}

/// Reads the length before an LZ4 block, which cannot shrink anything more than 255 times.
uint64_t lz4_body_size(std::string_view stored) {
  uint64_t size = ByteReader(stored, "LZ4 decompress failed: the length is cut off").read<uint32_t>();
  if (size > 255 * stored.size()) refuse(BlockCodec::lz4, "the block is too short for the length that it claims");
  return size;
}

/// Reads the content size in the head of a zstd frame (RFC 8878, 3.1.1.1).
uint64_t zstd_body_size(std::string_view stored) {
  ByteReader head(stored, "Zstd decompress failed: the frame is cut off");
  if (head.read<uint32_t>() != 0xFD2F'B528) refuse(BlockCodec::zstd, "unknown frame descriptor");
  const uint8_t descriptor = head.read<uint8_t>();
  const bool single_segment = descriptor & 0x20;
  head.bytes(!single_segment + (1 << (descriptor & 3)) / 2);  // The window and the dictionary's id.
  if (descriptor >> 6 == 0 && !single_segment) refuse(BlockCodec::zstd, "the frame doesn't state its size");

  const size_t field_size = size_t{1} << (descriptor >> 6);
  uint64_t size = 0;
  head.bytes(field_size).copy(reinterpret_cast<char*>(&size), field_size);
  if (size > kMaxCompressedBody) refuse(BlockCodec::zstd, "the frame holds more than 256 MiB");
  return field_size == 2 ? size + 256 : size;
}

size_t prefix_size(BlockCodec codec) { return codec == BlockCodec::lz4 ? sizeof(uint32_t) : 0; }

}  // namespace

BufferPtr compress_block(BlockCodec codec, std::string_view body) {
  if (codec == BlockCodec::none || body.size() < kSmallestCompressedBody || body.size() > kMaxCompressedBody) {
    return nullptr;
  }
  auto library = library_of(codec);
  const auto* bytes = reinterpret_cast<const uint8_t*>(body.data());
  const size_t prefix = prefix_size(codec);
  const int64_t room = library->MaxCompressedLen(body.size(), bytes);
  BufferPtr stored = allocate_buffer(prefix + room);
  if (prefix > 0) store(stored->mutable_data(), static_cast<uint32_t>(body.size()));
  const size_t size = prefix + take(library->Compress(body.size(), bytes, room, stored->mutable_data() + prefix));
  return size < body.size() ? arrow::SliceBuffer(stored, 0, size) : nullptr;
}

BufferPtr decompress_block(BlockCodec codec, BufferPtr stored) {
  if (codec == BlockCodec::none) return stored;
  if (codec > BlockCodec::zstd) {
    throw Error{ErrorKind::invalid_data, "Unknown compression flag: ", static_cast<int>(codec)};
  }
  const std::string_view bytes(*stored);
  const uint64_t size = codec == BlockCodec::lz4 ? lz4_body_size(bytes) : zstd_body_size(bytes);
  const size_t prefix = prefix_size(codec);
  BufferPtr body = allocate_buffer(size + kSpareBytes);
  auto decoded =
      library_of(codec)->Decompress(bytes.size() - prefix, stored->data() + prefix, size, body->mutable_data());
  if (!decoded.ok()) refuse(codec, decoded.status().message());
  return arrow::SliceBuffer(body, 0, *decoded);
}

}  // namespace quorvane
