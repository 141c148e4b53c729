#include "data/column_name_index.h"

#include <algorithm>

#include "base/hash.h"
#include "data/schema.h"

namespace quorvane {
namespace {

/// Up to this many columns, comparing the names is faster than hashing one.
constexpr size_t kFewColumns = 24;

}  // namespace

ColumnNameIndex& ColumnNameIndex::operator=(const ColumnNameIndex&) noexcept {
  std::destroy_at(&positions_);
  std::construct_at(&positions_);
  return *this;
}

std::optional<size_t> ColumnNameIndex::find(std::span<const Column> columns, std::string_view name) const {
  if (columns.size() > kFewColumns) {
    const auto& positions = positions_.get([&] {
      std::unordered_map<uint64_t, size_t> built(columns.size());
      for (size_t i = 0; i < columns.size(); ++i) built.emplace(hash_bytes(columns[i].name), i);
      return built;
    });
    auto proposed = positions.find(hash_bytes(name));
    if (proposed != positions.end() && proposed->second < columns.size() && columns[proposed->second].name == name)
      return proposed->second;
  }
  auto found = std::ranges::find(columns, name, &Column::name);
  if (found == columns.end()) return std::nullopt;
  return found - columns.begin();
}

}  // namespace quorvane
