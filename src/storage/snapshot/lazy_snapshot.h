// A snapshot plus the changes that came after it. Adding a change only queues it, and the next reader applies the whole
// queue at once. For many small inserts that is far cheaper than building a snapshot for each. The class is not
// thread-safe.
#pragma once

#include <vector>

#include "storage/snapshot/snapshot.h"

namespace quorvane {

class LazySnapshot {
 public:
  /// Represents a table that does not exist.
  LazySnapshot() = default;
  explicit LazySnapshot(SnapshotPtr start) : schema_(start->schema), epoch_(start->epoch), built_(std::move(start)) {}

  explicit operator bool() const { return built_ != nullptr; }
  const SchemaPtr& schema() const { return schema_; }

  /// The change must be coerced and have its ids.
  void add(ChangeSet);
  void set_epoch(TableEpoch epoch) { epoch_ = epoch; }

  /// Returns the same snapshot for as long as nothing changes.
  const SnapshotPtr& get();

 private:
  SchemaPtr schema_;
  TableEpoch epoch_ = {};
  SnapshotPtr built_;
  std::vector<ChangeSet> pending_;
};

}  // namespace quorvane
