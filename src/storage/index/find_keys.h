// Finds the rows of a table that hold given keys, without a scan where the keys are few.
#pragma once

#include <span>
#include <vector>

#include "base/call_context.h"
#include "storage/scan/hashed_keys.h"
#include "storage/snapshot/snapshot.h"

namespace quorvane {

struct KeyMatch {
  uint32_t key;  // The first of the searched keys that equals the row's.
  RowId id;
};

/// Returns the live rows whose columns equal one of the keys, in table order. Single-column keys are looked up in a
/// KeyFilter, which is built on first use and cached on each segment.
std::vector<KeyMatch> find_keys(const Snapshot&, std::span<const int> columns, const HashedKeys&, CallContext&);

inline std::vector<KeyMatch> find_keys(const Snapshot& snapshot, int column, const HashedKeys& keys,
                                       CallContext& context) {
  return find_keys(snapshot, std::span(&column, 1), keys, context);
}

}  // namespace quorvane
