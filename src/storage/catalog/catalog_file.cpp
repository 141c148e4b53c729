#include "storage/catalog/catalog_file.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/error.h"
#include "storage/side_files/table_paths.h"

namespace quorvane {
namespace {

constexpr std::string_view kMagic = "VRLTBL02";
constexpr uint32_t kCapacity = 1024;
constexpr size_t kCapacityAt = 12, kGenerationAt = 16, kCountAt = 24, kHighestAt = 28, kHeaderSize = 32;
constexpr size_t kLengthSize = 4, kSummedSize = kLengthSize + kLongestTableName, kSlotSize = kSummedSize + 4;
constexpr int kReadAttempts = 4;

size_t offset_of(uint32_t slot) { return kHeaderSize + kSlotSize * size_t{slot}; }

Error damaged(const File& file, std::string_view how) {
  return Error{ErrorKind::invalid_data, "table catalog ", file.path().native(), " ", how};
}

std::string encode_slot(std::string_view name) {
  ByteWriter out;
  out.sized_bytes<uint32_t>(name);
  out.zeros(kLongestTableName - name.size());
  out.write<uint32_t>(crc32(out.view()));
  return out.finish();
}

}  // namespace

std::string empty_catalog_file() {
  ByteWriter out;
  out.bytes(kMagic);
  out.write<uint32_t>(2);
  out.write<uint32_t>(kCapacity);
  out.zeros(offset_of(kCapacity) - out.size());
  return out.finish();
}

uint64_t read_catalog_generation(const File& file) {
  char header[kHeaderSize];
  if (file.read_into(0, header, kHeaderSize) < kHeaderSize) throw damaged(file, "is truncated");
  if (std::string_view(header, kMagic.size()) != kMagic) throw damaged(file, "has an invalid magic header");
  return load<uint64_t>(header + kGenerationAt);
}

CatalogFile::CatalogFile(File& file) : file_(file) {
  for (int attempt = 0; attempt < kReadAttempts; ++attempt) {
    uint64_t before = read_catalog_generation(file);
    bytes_ = file.read();
    if (bytes_.size() >= kHeaderSize && read_catalog_generation(file) == before) return;
  }
  throw Error{ErrorKind::would_block, "table catalog is being modified concurrently"};
}

uint64_t CatalogFile::generation() const { return load<uint64_t>(&bytes_[kGenerationAt]); }

uint32_t CatalogFile::slot_count() const {
  return std::min<uint64_t>(load<uint32_t>(&bytes_[kCapacityAt]), (bytes_.size() - kHeaderSize) / kSlotSize);
}

uint32_t CatalogFile::slots_in_use() const {
  return std::min<uint64_t>(slot_count(), uint64_t{load<uint32_t>(&bytes_[kHighestAt])} + 1);
}

std::string_view CatalogFile::name_in(uint32_t slot) const {
  const char* start = &bytes_[offset_of(slot)];
  return {start + kLengthSize, std::min<size_t>(load<uint32_t>(start), kLongestTableName)};
}

std::vector<std::string> CatalogFile::names() const {
  std::vector<std::string> names;
  for (uint32_t slot = 0; slot < slots_in_use(); ++slot) {
    if (name_in(slot).empty()) continue;
    const char* start = &bytes_[offset_of(slot)];
    if (crc32({start, kSummedSize}) != load<uint32_t>(start + kSummedSize))
      throw damaged(file_, "failed its checksum (corrupt or tampered)");
    if (!is_utf8(name_in(slot))) throw Error{ErrorKind::invalid_data, "table catalog name is not UTF-8"};
    names.emplace_back(name_in(slot));
  }
  return names;
}

void CatalogFile::add(std::span<const std::string> names) {
  if (names.empty()) return;
  std::vector<uint32_t> slots;
  for (uint32_t slot = 0; slot < slot_count() && slots.size() < names.size(); ++slot)
    if (slot >= slots_in_use() || name_in(slot).empty()) slots.push_back(slot);
  if (slots.size() < names.size())
    throw Error{ErrorKind::other, "table catalog ", file_.path().native(), " is full (", slot_count(), " tables)"};

  for (size_t i = 0; i < names.size(); ++i)
    write(offset_of(slots[i]) + kLengthSize, encode_slot(names[i]).substr(kLengthSize));
  order_writes_to(slots.back());
  for (size_t i = 0; i < names.size(); ++i) write(offset_of(slots[i]), encode_slot(names[i]).substr(0, kLengthSize));
  // The first generation ends the time in which tables are found by their files.
  if (generation() == 0) order_writes_to(slots.back());
  write_header(std::max(slots_in_use(), slots.back() + 1));
}

void CatalogFile::remove(std::string_view name) {
  for (uint32_t slot = 0; slot < slots_in_use(); ++slot) {
    if (name_in(slot) != name) continue;
    write(offset_of(slot), std::string(kLengthSize, '\0'));
    order_writes_to(slot);
    write(offset_of(slot), std::string(kSlotSize, '\0'));
  }
  write_header(slots_in_use());
}

/// Writes to one page reach the disk in their order. Beyond the first page, a slot may lie in two, and apart from the
/// header.
void CatalogFile::order_writes_to(uint32_t slot) {
  if (offset_of(slot + 1) > kDiskPageSize) file_.sync();
}

void CatalogFile::write(size_t offset, std::string_view bytes) {
  file_.write(offset, bytes);
  bytes_.replace(offset, bytes.size(), bytes);
}

void CatalogFile::write_header(uint32_t slots_in_use) {
  uint32_t count = 0, highest = 0;
  for (uint32_t slot = 0; slot < slots_in_use; ++slot) {
    if (name_in(slot).empty()) continue;
    ++count;
    highest = slot;
  }
  ByteWriter counts, next_generation;
  counts.write<uint32_t>(count);
  counts.write<uint32_t>(highest);
  write(kCountAt, counts.view());
  next_generation.write<uint64_t>(generation() + 1);
  write(kGenerationAt, next_generation.view());
}

}  // namespace quorvane
