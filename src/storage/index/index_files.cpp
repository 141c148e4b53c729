#include "storage/index/index_files.h"

#include <algorithm>

#include "base/assert.h"
#include "base/bytes.h"
#include "base/error.h"
#include "base/numbers.h"
#include "base/parallel.h"
#include "storage/index/index_key.h"

namespace quorvane {
namespace {

constexpr std::string_view kCatalogExtension = ".idxcat";
constexpr std::string_view kUnreadable = "it ends too soon, or holds a wrong text or flag";
constexpr uint8_t kCompositeFormat = 1;

enum class KeyTag : uint32_t { null, boolean, integer, unsigned_integer, floating, text, bytes, composite };

Path index_directory(const Path& table) { return table.parent_path() / "indexes"; }

void require(bool holds, std::string_view fault) {
  if (!holds) throw Error{ErrorKind::invalid_data, fault};
}

std::string read_text(ByteReader& reader) { return std::string(reader.text<uint64_t>()); }

// The catalog

IndexDefinition read_definition(ByteReader& reader) {
  IndexDefinition index;
  read_text(reader);
  index.name = read_text(reader);
  std::string first_column = read_text(reader);
  index.kind = reader.read<IndexKind>();
  require(index.kind <= IndexKind::hash, "unknown kind of index");
  index.unique = reader.flag();
  auto data_type = reader.read<uint32_t>();
  require(data_type < kDataTypes.size(), "unknown data type");
  index.data_type = static_cast<DataType>(data_type);
  index.created_at = reader.read<int64_t>();
  for (auto count = reader.read<uint64_t>(); count > 0; --count) index.columns.push_back(read_text(reader));
  if (index.columns.empty()) index.columns.push_back(first_column);
  index.has_legacy_keys = reader.read<uint8_t>() != kCompositeFormat && index.columns.size() > 1;
  return index;
}

void write_definition(ByteWriter& writer, const IndexDefinition& index) {
  for (const std::string& text : {index.name, index.name, index.columns.front()}) writer.sized_bytes<uint64_t>(text);
  writer.write<IndexKind>(index.kind);
  writer.write<uint8_t>(index.unique);
  writer.write<uint32_t>(static_cast<uint32_t>(index.data_type));
  writer.write<int64_t>(index.created_at);
  writer.write<uint64_t>(index.columns.size());
  for (const std::string& column : index.columns) writer.sized_bytes<uint64_t>(column);
  writer.write<uint8_t>(index.columns.size() > 1 && !index.has_legacy_keys ? kCompositeFormat : 0);
}

/// For callers that only manage files: a damaged catalog counts as empty.
IndexDefinitions readable_definitions(const Path& table) {
  try {
    return read_index_catalog(table);
  } catch (const Error& error) {
    if (error.kind() != ErrorKind::invalid_data) throw;
    return {};
  }
}

// Checkpoints

Value read_key_part(ByteReader& reader) {
  switch (reader.read<KeyTag>()) {
    case KeyTag::null:
      return {};
    case KeyTag::boolean:
      return Value::boolean(reader.flag());
    case KeyTag::integer:
    case KeyTag::unsigned_integer:
      return Value::int64(reader.read<int64_t>());
    case KeyTag::floating:
      return Value::float64(reader.read<double>());
    case KeyTag::text:
      return Value::string(read_text(reader));
    case KeyTag::bytes:
      return Value::binary(std::string(reader.sized_bytes<uint64_t>()));
    case KeyTag::composite:
      break;
  }
  throw Error{ErrorKind::invalid_data, "unknown kind of key"};
}

void write_key_part(ByteWriter& writer, const Value& part) {
  switch (part.kind()) {
    case ValueKind::null:
      return writer.write<KeyTag>(KeyTag::null);
    case ValueKind::boolean:
      writer.write<KeyTag>(KeyTag::boolean);
      return writer.write<uint8_t>(part.as_bool());
    case ValueKind::int64:
      writer.write<KeyTag>(KeyTag::integer);
      return writer.write<int64_t>(part.as_int64());
    case ValueKind::float64:
      writer.write<KeyTag>(KeyTag::floating);
      return writer.write<double>(part.as_double());
    case ValueKind::int8:
    case ValueKind::int16:
    case ValueKind::int32:
    case ValueKind::uint8:
    case ValueKind::uint16:
    case ValueKind::uint32:
    case ValueKind::uint64:
    case ValueKind::float32:
    case ValueKind::string:
    case ValueKind::binary:
    case ValueKind::blob:
    case ValueKind::fixed_list:
    case ValueKind::json:
    case ValueKind::timestamp:
    case ValueKind::date:
    case ValueKind::array:
      writer.write<KeyTag>(part.is_string() ? KeyTag::text : KeyTag::bytes);
      return writer.sized_bytes<uint64_t>(part.as_bytes());
  }
  unreachable();
}

std::string read_key(ByteReader& reader, std::span<const ValueKind> kinds) {
  if (kinds.size() > 1)
    require(reader.read<KeyTag>() == KeyTag::composite && reader.read<uint8_t>() == kCompositeFormat &&
                reader.read<uint64_t>() == kinds.size(),
            "a key has other columns");
  std::string key;
  for (ValueKind kind : kinds) {
    Value part = read_key_part(reader);
    require(part.is_null() || part.kind() == kind, "a key has another type");
    append_key_part(key, part);
  }
  return key;
}

void write_key(ByteWriter& writer, std::string_view key, size_t parts) {
  if (parts > 1) {
    writer.write<KeyTag>(KeyTag::composite);
    writer.write<uint8_t>(kCompositeFormat);
    writer.write<uint64_t>(parts);
  }
  for (size_t i = 0; i < parts; ++i) write_key_part(writer, take_key_part(key));
}

IndexRun parse_index_file(std::string_view bytes, std::span<const ValueKind> kinds) {
  ByteReader reader(bytes, kUnreadable);
  read_text(reader);
  reader.flag();
  IndexRun run;
  for (auto keys = reader.read<uint64_t>(); keys > 0; --keys) {
    std::string key = read_key(reader, kinds);
    for (auto ids = reader.read<uint64_t>(); ids > 0; --ids) run.add(key, reader.read<RowId>());
  }
  require(reader.read<uint64_t>() == run.size(), "the number of entries is wrong");
  run.sort();
  return run;
}

struct EncodedKeys {
  ByteWriter bytes;
  uint64_t count = 0;
};

/// Encodes the keys whose first entry lies between `first` and `end`.
EncodedKeys encode_keys(const IndexRun& run, size_t first, size_t end, size_t parts) {
  EncodedKeys encoded;
  while (first > 0 && first < end && run.same_key(first - 1, first)) ++first;
  for (size_t entry = first; entry < end; ++encoded.count) {
    size_t next = entry + 1;
    while (next < run.size() && run.same_key(entry, next)) ++next;
    write_key(encoded.bytes, run.key(entry), parts);
    encoded.bytes.write<uint64_t>(next - entry);
    for (; entry < next; ++entry) encoded.bytes.write<RowId>(run.id(entry));
  }
  return encoded;
}

}  // namespace

Path index_catalog_path(const Path& table) {
  return index_directory(table) / concat(table.stem().native(), kCatalogExtension);
}

Path index_file_path(const Path& table, const IndexDefinition& index) {
  if (index.name.find_first_of(std::string_view("/\0", 2)) != std::string::npos)
    throw Error{ErrorKind::invalid_input, "Invalid index name '", index.name, "': it must not hold '/' or NUL"};
  std::string_view extension = index.kind == IndexKind::btree ? ".btidx" : ".hashidx";
  return index_directory(table) / concat(table.stem().native(), '_', index.name, extension);
}

Path stale_marker_path(const Path& table) { return table.native() + ".index.stale"; }

IndexDefinitions read_index_catalog(const Path& table) {
  Path path = index_catalog_path(table);
  std::optional<std::string> bytes = read_file(path);
  if (!bytes) return {};
  try {
    ByteReader reader(*bytes, kUnreadable);
    IndexDefinitions definitions;
    for (auto count = reader.read<uint64_t>(); count > 0; --count) {
      definitions.push_back(read_definition(reader));
      index_file_path(table, definitions.back());
    }
    return definitions;
  } catch (const Error& fault) {
    throw Error{ErrorKind::invalid_data, "Index catalog ", path.native(),
                " is damaged: ",         fault.what(),     ". Remove it and create the indexes again"};
  }
}

void write_index_catalog(const Path& table, const IndexDefinitions& definitions) {
  ByteWriter writer;
  writer.write<uint64_t>(definitions.size());
  for (const IndexDefinition& index : definitions) write_definition(writer, index);
  make_directories(index_directory(table));
  replace_file(index_catalog_path(table), writer.view(), Sync::yes);
}

bool is_index_file_taken(const Path& table, const IndexDefinition& index) {
  Path wanted = index_file_path(table, index);
  for (Path catalog : list_directory(index_directory(table))) {
    if (catalog.extension() != kCatalogExtension || catalog.stem() == table.stem()) continue;
    Path other_table = table.parent_path() / catalog.replace_extension(table.extension());
    for (const IndexDefinition& other : readable_definitions(other_table))
      if (index_file_path(other_table, other) == wanted) return true;
  }
  return false;
}

std::optional<IndexRun> read_index_file(const Path& table, const IndexDefinition& index,
                                        std::span<const ValueKind> kinds) {
  std::optional<std::string> bytes = read_file(index_file_path(table, index));
  if (!bytes) return std::nullopt;
  try {
    return parse_index_file(*bytes, kinds);
  } catch (const Error&) {
    return std::nullopt;
  }
}

void write_index_file(const Path& table, const IndexDefinition& index, const IndexRun& run, Sync sync,
                      CallContext& context) {
  constexpr size_t kMorselEntries = 32'768;
  constexpr size_t kRoundEntries = 32 * kMorselEntries;
  make_directories(index_directory(table));
  TemporaryFile out(index_file_path(table, index));
  ByteWriter head;
  head.sized_bytes<uint64_t>(index.columns.front());
  head.write<uint8_t>(index.unique);
  uint64_t offset = head.size() + sizeof(uint64_t);
  uint64_t keys = 0;
  for (size_t round = 0; round < run.size(); round += kRoundEntries) {
    size_t end = std::min(round + kRoundEntries, run.size());
    auto morsels = map_ordered(context, divide_up(end - round, kMorselEntries), [&](size_t morsel) {
      size_t first = round + morsel * kMorselEntries;
      return encode_keys(run, first, std::min(first + kMorselEntries, end), index.columns.size());
    });
    for (const auto& [bytes, count] : morsels) {
      out.file().write(std::exchange(offset, offset + bytes.size()), bytes.view());
      keys += count;
    }
  }
  head.write<uint64_t>(keys);
  out.file().write(0, head.view());
  ByteWriter tail;
  tail.write<uint64_t>(run.size());
  out.file().write(offset, tail.view());
  out.replace_target(sync);
}

void remove_index_files(const Path& table) {
  for (const IndexDefinition& index : readable_definitions(table)) remove_file(index_file_path(table, index));
  if (file_stamp(index_catalog_path(table))) {
    remove_file(index_catalog_path(table));
    sync_if_exists(index_directory(table));
  }
  if (file_stamp(stale_marker_path(table))) remove_file(stale_marker_path(table));
}

void sync_index_files(const Path& table) {
  const IndexDefinitions all = readable_definitions(table);
  for (const IndexDefinition& index : all) sync_if_exists(index_file_path(table, index));
  if (!all.empty()) sync_if_exists(index_directory(table));
}

}  // namespace quorvane
