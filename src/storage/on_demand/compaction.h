// Compaction: writes the deletions, patches and appended rows of a snapshot into row groups, either at the end of the
// table file or into a new one. Groups are read and written in rounds, so memory does not grow with the table.
#pragma once

#include "storage/format/table_file_writer.h"
#include "storage/on_demand/table_loader.h"
#include "storage/snapshot/schema_change.h"
#include "storage/snapshot/snapshot.h"

namespace quorvane {

/// Writes what the snapshot has beyond the image it is based on. A group with deletions or patches is replaced by a
/// clean one, and appended rows become new groups.
void compact(const Snapshot&, const TableImage&, StreamingChange&, Sync, CallContext&);

/// Tells whether, after `more` further deletions, over half of the stored rows are deleted and take enough space to be
/// worth reclaiming.
bool is_mostly_deleted(const Snapshot&, const TableImage&, uint64_t more);

/// Tells whether compacting in place would leave the file mostly dead space, so that a rewrite is better.
bool is_mostly_dead_after_compaction(const Snapshot&, const TableImage&);

/// Tells whether more than half of the table's rows are deleted, or more than half of the bytes in its files hold no
/// live row, whatever its size.
bool is_mostly_dead(const Snapshot&, const FileState&);

/// Writes the live rows into a new file, with the columns that the change gives them. The pages of `replaced`, the
/// file that is read, leave the resident set as it goes; it may be null.
ImagePtr rewrite(const Snapshot&, const TableImage* replaced, const SchemaChange&, const Path& table,
                 const WriteOptions&, CallContext&);

}  // namespace quorvane
