// How the body of a row group is stored: as it is, or compressed as one block.
//
//   lz4    u32 length of the body, then one LZ4 block
//   zstd   one zstd frame
#pragma once

#include <cstdint>
#include <string_view>

#include "base/arrow.h"

namespace quorvane {

enum class BlockCodec : uint8_t { none, lz4, zstd };

/// The size of the largest body that can be compressed.
inline constexpr uint64_t kMaxCompressedBody = uint64_t{256} << 20;

/// Returns the compressed body, or null if it is to be stored as it is: too short, too long, or no smaller that way.
BufferPtr compress_block(BlockCodec, std::string_view body);

/// Returns the body: `stored` itself for `none`, else new memory with kSpareBytes behind it.
/// Throws if the codec is unknown or the bytes are damaged.
BufferPtr decompress_block(BlockCodec, BufferPtr stored);

}  // namespace quorvane
