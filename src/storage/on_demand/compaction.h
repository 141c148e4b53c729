// Brings all that a snapshot shows into row groups. Memory stays bounded: groups are read and written in waves.
#pragma once

#include "storage/format/table_file_writer.h"
#include "storage/snapshot/schema_change.h"
#include "storage/snapshot/snapshot.h"

namespace quorvane {

/// Writes what the snapshot has beyond the image that it stands on: a group with deletions or staged cells is replaced
/// by one without, and appended rows become new groups.
void fold(const Snapshot&, const TableImage&, StagedChange&, Sync, CallContext&);

/// Tells whether, with `more` deletions, over half of the stored rows are deleted, and they take so much room that it
/// pays to get it back.
bool is_mostly_deleted(const Snapshot&, const TableImage&, uint64_t more);

/// Tells whether folding would leave the file mostly dead, so that a rewrite is the better way.
bool is_mostly_dead_after_fold(const Snapshot&, const TableImage&);

/// Writes the live rows into a new file, with the columns that the change gives them.
ImagePtr rewrite(const Snapshot&, const SchemaChange&, const Path& table, const WriteOptions&, CallContext&);

}  // namespace quorvane
