// ".vrel_schemas": the schemas with which a database's tables were declared. It is replaced as a whole, under the
// catalog's lock, and always has 262,168 bytes.
//
//   header   "VRLSCM01", u32 version 1, u32 count of entries, u32 end of the last entry, u32 generation
//   entry    u32 length of the name, u32 length of the schema, the name, the schema block, u32 CRC-32 of all that
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/file.h"

namespace quorvane {

struct SchemaRegistry {
  struct Entry {
    std::string table;
    std::string schema_block;
  };

  std::vector<Entry> entries;
  uint32_t generation = 0;
};

/// Returns an empty registry where there is no file, and throws if there is a damaged one.
SchemaRegistry read_schema_registry(const Path&);

/// Writes the entries with the next generation, or throws if the file is too small for them.
void write_schema_registry(const Path&, const SchemaRegistry&);

}  // namespace quorvane
