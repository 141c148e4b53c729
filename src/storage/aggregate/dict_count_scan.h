// Two conditional counts by a text key, in one fused pass.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/call_context.h"
#include "storage/scan/filter.h"
#include "storage/snapshot/snapshot.h"

namespace quorvane {

/// A text, and how many live rows with it pass the first filter and the second.
struct DictCount {
  std::optional<std::string> value;  // Nothing for NULL.
  uint64_t first;
  uint64_t second;
};

/// Returns the texts that have a row in either filter, sorted by their bytes and with NULL first. Returns nothing if
/// the column has too many distinct texts.
std::optional<std::vector<DictCount>> mmap_dict_count_scan(const Snapshot&, int text_column, const Filter& first,
                                                           const Filter& second, CallContext&);

}  // namespace quorvane
