#include "storage/catalog/schema_registry.h"

#include <algorithm>

#include "base/bytes.h"
#include "base/error.h"

namespace quorvane {
namespace {

constexpr std::string_view kMagic = "VRLSCM01";
constexpr uint32_t kVersion = 1;
constexpr size_t kHeaderSize = 24;
constexpr size_t kFileSize = kHeaderSize + 262144;

std::string damage(const Path& path, std::string_view how) { return concat("table schema ", path.native(), " ", how); }

SchemaRegistry::Entry read_entry(ByteReader& in, const Path& path) {
  std::string_view start = in.rest();
  uint32_t name_length = in.read<uint32_t>();
  uint32_t schema_length = in.read<uint32_t>();
  SchemaRegistry::Entry entry{std::string(in.bytes(name_length)), std::string(in.bytes(schema_length))};
  uint32_t checksum = crc32(start.substr(0, start.size() - in.left()));
  if (in.read<uint32_t>() != checksum || entry.table.empty())
    throw Error{ErrorKind::invalid_data, damage(path, "failed its checksum (corrupt or tampered)")};
  if (!is_utf8(entry.table)) throw Error{ErrorKind::invalid_data, "table schema name is not UTF-8"};
  return entry;
}

}  // namespace

SchemaRegistry read_schema_registry(const Path& path) {
  std::optional<File> file = File::open_if_exists(path, File::Mode::read);
  if (!file) return {};
  std::string truncated = damage(path, "is truncated");
  std::string header = file->read(0, kHeaderSize);
  if (header.size() < kHeaderSize) throw Error{ErrorKind::invalid_data, truncated};
  if (!header.starts_with(kMagic)) throw Error{ErrorKind::invalid_data, damage(path, "has an invalid magic header")};
  if (load<uint32_t>(&header[8]) != kVersion)
    throw Error{ErrorKind::invalid_data, damage(path, "has an unsupported version")};

  SchemaRegistry registry{{}, load<uint32_t>(&header[20])};
  size_t end = std::clamp<size_t>(load<uint32_t>(&header[16]), kHeaderSize, kFileSize);
  std::string entries = file->read(kHeaderSize, end - kHeaderSize);
  for (ByteReader in(entries, truncated); in.left();) registry.entries.push_back(read_entry(in, path));
  return registry;
}

void write_schema_registry(const Path& path, const SchemaRegistry& registry) {
  ByteWriter entries;
  for (const auto& [table, schema_block] : registry.entries) {
    size_t start = entries.size();
    entries.write<uint32_t>(static_cast<uint32_t>(table.size()));
    entries.write<uint32_t>(static_cast<uint32_t>(schema_block.size()));
    entries.bytes(table);
    entries.bytes(schema_block);
    entries.write<uint32_t>(crc32(entries.view().substr(start)));
  }
  if (kHeaderSize + entries.size() > kFileSize)
    throw Error{ErrorKind::other, "table schema registry ", path.native(), " is full"};

  ByteWriter out;
  out.bytes(kMagic);
  out.write<uint32_t>(kVersion);
  out.write<uint32_t>(static_cast<uint32_t>(registry.entries.size()));
  out.write<uint32_t>(static_cast<uint32_t>(kHeaderSize + entries.size()));
  out.write<uint32_t>(registry.generation + 1);
  out.bytes(entries.view());
  TemporaryFile file(path);
  file.file().write(0, out.view());
  file.file().resize(kFileSize);
  // All tables need this file, so at no durability level may it have its name before its contents.
  file.file().sync();
  file.replace_target(Sync::no);
}

}  // namespace quorvane
