// The probe's `Database` and `Snapshot` objects, to which other files may add methods.
#pragma once

#include "probe.h"
#include "storage/snapshot/snapshot.h"
#include "storage/table/database.h"

namespace quorvane::python {

struct ProbeDatabase {
  DatabasePtr database;
  DurabilityLevel durability;
};

struct ProbeSnapshot {
  SnapshotPtr snapshot;
};

/// Returns kIdColumn for `_id`, and raises a KeyError for a name that is unknown.
int position_of(const TableSchema&, std::string_view name);

}  // namespace quorvane::python
