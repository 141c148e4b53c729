// Immutable bytes that are either in memory or mapped from a file.
#pragma once

#include <memory>
#include <string_view>

#include "base/file.h"

namespace quorvane::fts {

struct SharedBytes {
  std::string_view view;
  std::shared_ptr<const void> owner;

  static SharedBytes in_memory(std::string bytes) {
    auto owner = std::make_shared<const std::string>(std::move(bytes));
    return {*owner, owner};
  }

  static SharedBytes mapped(const File& file) {
    auto owner = std::make_shared<const Mapping>(file, file.size());
    return {owner->bytes(), owner};
  }
};

}  // namespace quorvane::fts
