#include "storage/format/blob_store.h"

#include <openssl/evp.h>
#include <re2/re2.h>

#include <algorithm>
#include <cstdio>

#include "base/bytes.h"
#include "base/error.h"
#include "base/parallel.h"

namespace quorvane {
namespace {

constexpr std::string_view kMagicAndVersion = "VBLB\x01";
constexpr std::string_view kPackedFile = "packed.blob";
constexpr std::string_view kObjectsDirectory = "objects";
constexpr uint64_t kLongestInline = uint64_t{64} << 10;
constexpr uint64_t kLongestPacked = uint64_t{4} << 20;

BlobMode mode_for(std::string_view value) {
  if (value.size() <= kLongestInline) return BlobMode::in_line;
  return value.size() <= kLongestPacked ? BlobMode::packed : BlobMode::object;
}

std::string object_name(std::string_view value, uint32_t checksum) {
  uint32_t digest[4];
  if (!EVP_Digest(value.data(), value.size(), reinterpret_cast<unsigned char*>(digest), nullptr, EVP_md5(), nullptr)) {
    throw Error{ErrorKind::unsupported, "Blobs above 4 MiB are named by their MD5, which this OpenSSL doesn't offer"};
  }
  for (uint32_t& word : digest) word = __builtin_bswap32(word);
  char hex[32 + 1 + 8 + 1];
  std::snprintf(hex, sizeof hex, "%08x%08x%08x%08x-%08x", digest[0], digest[1], digest[2], digest[3], checksum);
  return concat(hex, '-', value.size(), ".blob");
}

/// Keeps a descriptor from naming any other file. Some writers put a time and a counter in the place of the MD5.
bool is_object_name(std::string_view name) {
  static const RE2& kForm = *new RE2(R"([0-9a-f]{32}(-[0-9a-f]{16})?-[0-9a-f]{8}-[0-9]{1,20}\.blob)");
  return RE2::FullMatch(re2::StringPiece(name.data(), name.size()), kForm);
}

[[noreturn]] void refuse(std::string_view text) { throw Error{ErrorKind::invalid_data, text}; }

/// Syncs the directory that holds a file of the store, and each above it up to that of the table.
void sync_directories(Path file, const Path& store) {
  for (; file != store.parent_path(); file = file.parent_path()) sync_directory_of(file);
}

}  // namespace

std::string encode_blob_descriptor(const BlobDescriptor& descriptor) {
  ByteWriter out;
  out.reserve(kBlobDescriptorHeadSize + descriptor.locator.size());
  out.bytes(kMagicAndVersion);
  out.write<BlobMode>(descriptor.mode);
  out.write<uint64_t>(descriptor.length);
  out.write<uint32_t>(descriptor.checksum);
  out.sized_bytes<uint32_t>(descriptor.locator);
  return out.finish();
}

std::optional<BlobDescriptor> parse_blob_descriptor(std::string_view cell) {
  if (cell.size() < kBlobDescriptorHeadSize || !cell.starts_with(kMagicAndVersion)) return std::nullopt;
  ByteReader in(cell.substr(kMagicAndVersion.size()), {});
  BlobDescriptor descriptor{in.read<BlobMode>(), in.read<uint64_t>(), in.read<uint32_t>()};
  const uint32_t locator_size = in.read<uint32_t>();
  if (locator_size > in.left()) return std::nullopt;
  descriptor.locator = in.bytes(locator_size);
  return descriptor;
}

Path blob_store_dir(const Path& table) { return Path(table).replace_extension(".blobs"); }

bool is_blob_store_dir(const Path& folder) {
  if (folder.extension() != ".blobs") return false;
  const std::vector<std::string> names = list_directory(folder);
  return !names.empty() &&
         std::ranges::all_of(names, [](auto& name) { return name == kPackedFile || name == kObjectsDirectory; });
}

BlobStoreExtent BlobStore::extent() const {
  return {file_stamp(directory_ / kPackedFile).value_or(FileStamp{}).size,
          list_directory(directory_ / kObjectsDirectory)};
}

void BlobStore::cut_back_to(const BlobStoreExtent& kept) const {
  const Path packed = directory_ / kPackedFile, objects = directory_ / kObjectsDirectory;
  if (!file_stamp(packed) && !file_stamp(objects)) return;
  if (kept.packed_bytes == 0)
    remove_file(packed);
  else
    File(packed, File::Mode::write).resize(kept.packed_bytes);
  for (const std::string& name : list_directory(objects))
    if (!std::ranges::binary_search(kept.objects, name)) remove_file(objects / name);
  for (const Path& folder : {objects, directory_})
    if (list_directory(folder).empty()) remove_tree(folder);
}

void BlobStore::sync_all() const {
  const Path objects = directory_ / kObjectsDirectory;
  for (const std::string& name : list_directory(objects)) sync_if_exists(objects / name);
  for (const Path& path : {objects, directory_ / kPackedFile, directory_}) sync_if_exists(path);
}

std::vector<std::string> BlobStore::store_blobs_batch(std::span<const std::string_view> values, Sync sync,
                                                      CallContext& context) const {
  const std::vector<uint64_t> packed_offsets = store_packed(values, sync);
  return map_ordered(context, values.size(), [&](size_t i) {
    BlobDescriptor descriptor{mode_for(values[i]), values[i].size(), crc32(values[i]), values[i]};
    std::string name;
    if (descriptor.mode == BlobMode::object)
      descriptor.locator = name = store_object(values[i], descriptor.checksum, sync);
    if (descriptor.mode == BlobMode::packed) {
      descriptor.locator = {reinterpret_cast<const char*>(&packed_offsets[i]), sizeof(uint64_t)};
    }
    return encode_blob_descriptor(descriptor);
  });
}

std::vector<uint64_t> BlobStore::store_packed(std::span<const std::string_view> values, Sync sync) const {
  if (std::ranges::count(values, BlobMode::packed, mode_for) == 0) return {};
  std::lock_guard lock(packing_);
  make_directories(directory_, Sync::no);
  File file(directory_ / kPackedFile, File::Mode::create);
  std::vector<uint64_t> offsets;
  uint64_t end = file.size();
  for (std::string_view value : values) {
    offsets.push_back(end);
    if (mode_for(value) == BlobMode::packed) file.write(std::exchange(end, end + value.size()), value);
  }
  if (sync == Sync::yes) {
    file.sync();
    sync_directories(file.path(), directory_);
  }
  return offsets;
}

std::string BlobStore::store_object(std::string_view value, uint32_t checksum, Sync sync) const {
  std::string name = object_name(value, checksum);
  const Path path = directory_ / kObjectsDirectory / name;
  std::optional<FileStamp> present = file_stamp(path);
  if (!present || present->size != value.size()) {
    make_directories(path.parent_path(), Sync::no);
    replace_file(path, value, sync);
  } else if (sync == Sync::yes) {
    // Its writer may not have synced it.
    File(path, File::Mode::read).sync();
    sync_directory_of(path);
  }
  if (sync == Sync::yes) sync_directories(path.parent_path(), directory_);
  return name;
}

/// The location of a value's bytes: in memory, or in a file that is known to hold them all.
struct BlobStore::Place {
  uint64_t length;
  std::string_view bytes = {};
  std::optional<File> file = {};
  uint64_t offset = 0;

  void read(uint64_t from, uint64_t count, char* out) const {
    size_t done = file ? file->read_into(offset + from, out, count) : bytes.copy(out, count, from);
    if (done != count) refuse("Blob length mismatch");
  }
};

BlobStore::Place BlobStore::locate(std::string_view cell) const {
  const std::optional<BlobDescriptor> descriptor = parse_blob_descriptor(cell);
  if (!descriptor) return {cell.size(), cell};
  const auto [mode, length, checksum, locator] = *descriptor;
  if (mode > BlobMode::external) refuse("Unknown blob descriptor mode");
  Place place{length};
  uint64_t held = 0;
  switch (mode) {
    case BlobMode::in_line:
      place.bytes = locator;
      held = locator.size();
      break;
    case BlobMode::packed: {
      if (locator.size() != sizeof(uint64_t)) refuse("Invalid packed blob descriptor");
      place.offset = load<uint64_t>(locator.data());
      const uint64_t size = place.file.emplace(directory_ / kPackedFile, File::Mode::read).size();
      held = std::min(length, size - std::min(size, place.offset));
      break;
    }
    case BlobMode::object:
      if (!is_object_name(locator)) refuse("Invalid dedicated blob object id");
      held = place.file.emplace(directory_ / kObjectsDirectory / locator, File::Mode::read).size();
      break;
    case BlobMode::external:
      refuse("External blob URI descriptors are not materialized locally");
  }
  if (held != length) refuse("Blob length mismatch");
  return place;
}

uint64_t BlobStore::length(std::string_view cell) const { return locate(cell).length; }

uint64_t BlobStore::read_blob_bytes(std::string_view cell, char* out) const {
  const Place place = locate(cell);
  place.read(0, place.length, out);
  const std::optional<BlobDescriptor> descriptor = parse_blob_descriptor(cell);
  if (descriptor && crc32({out, place.length}) != descriptor->checksum) refuse("Blob checksum mismatch");
  return place.length;
}

BufferPtr BlobStore::read_blob_range_bytes(std::string_view cell, uint64_t offset, uint64_t length) const {
  const Place place = locate(cell);
  offset = std::min(offset, place.length);
  length = std::min(length, place.length - offset);
  BufferPtr bytes = allocate_buffer(length);
  place.read(offset, length, static_cast<char*>(writable_bytes(bytes)));
  return bytes;
}

}  // namespace quorvane
