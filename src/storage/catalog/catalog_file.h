// ".vrel_tables": the names of a database's tables, in slots that are changed in place.
//
//   header   "VRLTBL02", u32 version 2, u32 capacity, u64 generation, u32 count of tables, u32 highest slot in use
//   slot     u32 length of the name (0: free), 128 bytes name, u32 CRC-32 of those 132 bytes
//
// Writers hold the lock of ".vrel_tables.lock". They fill a slot before they give it its length and move the generation
// last, so readers need no lock: they read again if the generation has moved.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/file.h"

namespace quorvane {

/// Returns the bytes of a catalog without tables.
std::string empty_catalog_file();

uint64_t read_catalog_generation(const File&);

/// A consistent copy of the catalog file. Changing it needs a writable File and the catalog's lock.
class CatalogFile {
 public:
  /// Throws if the file is no catalog, or keeps changing.
  explicit CatalogFile(File&);

  uint64_t generation() const;

  /// Returns the names in the order of their slots, or throws if one is damaged.
  std::vector<std::string> names() const;

  /// Puts the names into the lowest free slots and advances the generation once, or throws if there are too few slots.
  void add(std::span<const std::string> names);

  /// Frees the slot with this name, if there is one, and moves the generation.
  void remove(std::string_view name);

 private:
  uint32_t slot_count() const;
  uint32_t slots_in_use() const;
  std::string_view name_in(uint32_t slot) const;
  void write(size_t offset, std::string_view bytes);
  void write_header(uint32_t slots_in_use);
  void order_writes_to(uint32_t slot);

  File& file_;
  std::string bytes_;
};

}  // namespace quorvane
