// A hash index from the names of a wide table's columns to their positions.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <unordered_map>

#include "base/lazy.h"

namespace quorvane {

struct Column;

/// The index is built by the first lookup and only ever proposes a position, which is then verified. Its owner may
/// therefore change the columns freely: a stale index costs a linear search, never a wrong answer. For the same
/// reason it is no part of its owner's value, so copies start empty and all indexes compare equal. Thread-safe.
class ColumnNameIndex {
 public:
  ColumnNameIndex() = default;
  ColumnNameIndex(const ColumnNameIndex&) noexcept {}
  ColumnNameIndex& operator=(const ColumnNameIndex&) noexcept;

  std::optional<size_t> find(std::span<const Column>, std::string_view name) const;

  bool operator==(const ColumnNameIndex&) const { return true; }

 private:
  Lazy<std::unordered_map<uint64_t, size_t>> positions_;  // By the hash of the name.
};

}  // namespace quorvane
