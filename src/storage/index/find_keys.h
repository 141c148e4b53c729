// Finds the rows of a table that hold given keys, without a scan where the keys are few.
#pragma once

#include <span>
#include <vector>

#include "base/call_context.h"
#include "storage/index/hashed_keys.h"
#include "storage/snapshot/snapshot.h"

namespace quorvane {

struct KeyMatch {
  uint32_t key;  // Is the first row of the keys that is equal.
  RowId id;
};

/// Returns the live rows whose columns equal one of the keys, in the order of the table. Keys of one column go through
/// filters that are made at first need and stay with the segments.
std::vector<KeyMatch> find_keys(const Snapshot&, std::span<const int> columns, const HashedKeys&, CallContext&);

inline std::vector<KeyMatch> find_keys(const Snapshot& snapshot, int column, const HashedKeys& keys,
                                       CallContext& context) {
  return find_keys(snapshot, std::span(&column, 1), keys, context);
}

}  // namespace quorvane
