// A snapshot and the changes that came after it. Adding a change only notes it; whoever asks for the snapshot lays all
// that were noted over it at once, which for many small inserts costs far less than a snapshot for each.
// It has no lock of its own.
#pragma once

#include <vector>

#include "storage/snapshot/snapshot.h"

namespace quorvane {

class LazySnapshot {
 public:
  /// Holds no table.
  LazySnapshot() = default;
  explicit LazySnapshot(SnapshotPtr start) : schema_(start->schema), epoch_(start->epoch), built_(std::move(start)) {}

  explicit operator bool() const { return built_ != nullptr; }
  const SchemaPtr& schema() const { return schema_; }

  /// Takes a change that is conformed and has its ids.
  void add(ChangeSet);
  void set_epoch(uint64_t epoch) { epoch_ = epoch; }

  /// Returns the same snapshot for as long as nothing changes.
  const SnapshotPtr& get();

 private:
  SchemaPtr schema_;
  uint64_t epoch_ = 0;
  SnapshotPtr built_;
  std::vector<ChangeSet> noted_;
};

}  // namespace quorvane
