// The values of a table's blob columns. A cell holds a descriptor:
//
//   "VBLB", u8 version 1, u8 mode, u64 length of the value, u32 its CRC-32, u32 length of the locator, the locator
//
//   mode        for values of    the locator is
//   0 inline    up to 64 KiB     the value itself
//   1 packed    up to 4 MiB      its u64 offset in {table}.blobs/packed.blob, which only grows
//   2 object    any length       the name of its file in {table}.blobs/objects: "{MD5}-{CRC-32}-{length}.blob"
//   3 external                   a URI, which is never followed
//
// A cell that is no descriptor is the value itself.
#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/arrow.h"
#include "base/call_context.h"
#include "base/file.h"

namespace quorvane {

inline constexpr size_t kBlobDescriptorHeadSize = 22;

enum class BlobMode : uint8_t { in_line, packed, object, external };

struct BlobDescriptor {
  BlobMode mode;
  uint64_t length;
  uint32_t checksum;
  std::string_view locator;
};

std::string encode_blob_descriptor(const BlobDescriptor&);

/// Returns nothing for a cell that is no descriptor. The mode may be an unknown one.
std::optional<BlobDescriptor> parse_blob_descriptor(std::string_view cell);

Path blob_store_dir(const Path& table);

/// Tells whether a folder holds the blobs of a table and nothing else. A named database may have such a name too.
bool is_blob_store_dir(const Path& folder);

/// How much a blob store holds at one moment.
struct BlobStoreExtent {
  uint64_t packed_bytes = 0;
  std::vector<std::string> objects = {};  // Sorted.
};

/// Stores and reads blobs, for any number of threads. A caller that stores must hold the table's lock.
class BlobStore {
 public:
  explicit BlobStore(const Path& table) : directory_(blob_store_dir(table)) {}

  /// Stores the values and returns their descriptors.
  std::vector<std::string> store_blobs_batch(std::span<const std::string_view> values, Sync, CallContext&) const;

  /// Returns the length of a value, or throws if the store doesn't hold that many bytes for it.
  uint64_t length(std::string_view cell) const;

  /// Reads a whole value into `length(cell)` bytes, verifies it, and returns that length.
  uint64_t read_blob_bytes(std::string_view cell, char* out) const;

  /// Returns at most `length` bytes of a value, from `offset` on. They are not verified.
  BufferPtr read_blob_range_bytes(std::string_view cell, uint64_t offset, uint64_t length = UINT64_MAX) const;

  // These need the table's lock.

  BlobStoreExtent extent() const;
  /// Removes all that was stored since the store had this extent; for an empty one, its folder too.
  void cut_back_to(const BlobStoreExtent&) const;
  /// Syncs all that was stored without a sync.
  void sync_all() const;

 private:
  struct Place;
  Place locate(std::string_view cell) const;
  std::string store_object(std::string_view value, uint32_t checksum, Sync) const;
  /// Appends those values that belong in the packed file, and returns an offset for each of `values`.
  std::vector<uint64_t> store_packed(std::span<const std::string_view> values, Sync) const;

  Path directory_;
  mutable std::mutex packing_;  // Serialises appends to the packed file.
};

}  // namespace quorvane
