// Counts, epochs and settings of a table, and flushing it.

#include <algorithm>

#include "python/connection.h"
#include "storage/format/block_compression.h"
#include "storage/format/segment.h"
#include "storage/index/index_manager.h"
#include "storage/scan/read.h"
#include "storage/table/table_writer.h"

namespace quorvane::python {
namespace {

constexpr std::array<std::string_view, 3> kCodecNames = {"none", "lz4", "zstd"};

uint64_t count_live_rows(Table& table, CallContext&) { return table.snapshot()->live_rows; }

uint64_t row_count(Connection& connection) { return on_current_table(connection, count_live_rows); }

TableRef table_to_count(const Connection& connection, std::string_view name) {
  return without_gil([&] { return resolve_named_table(connection, without_quotes(name)); });
}

uint64_t fast_row_count_for(Connection& connection, std::string_view name) {
  return on_table(connection, table_to_count(connection, name), count_live_rows);
}

Path resolve_table_path_for_count(Connection& connection, std::string_view name) {
  return on_table(connection, table_to_count(connection, name),
                  [](Table& table, CallContext&) { return table.path(); });
}

uint64_t table_epoch(Connection& connection) {
  return on_current_table(connection, [](Table& table, CallContext&) { return table.local_epoch(); });
}

Unflushed unflushed(const Connection& connection) {
  if (!connection.session.current_table()) return {};
  return on_current_table(connection, [](Table& table, CallContext&) { return table.unflushed(); });
}

bool has_pending_memtable_rows(Connection& connection) { return unflushed(connection).memtable_rows > 0; }

bool has_pending_overlay_writes(Connection& connection) {
  Unflushed state = unflushed(connection);
  return state.memtable_rows > 0 || state.changed_by_id;
}

std::optional<uint64_t> stable_table_epoch(Connection& connection) {
  if (!connection.session.current_table() || connection.session.transaction().id()) return {};
  uint64_t epoch = table_epoch(connection);
  if (has_pending_overlay_writes(connection)) return {};
  return epoch;
}

uint64_t bytes_in_chunks(const Snapshot& table) {
  uint64_t bytes = 0;
  for (const SegmentView& view : table.segments) {
    for (int column : all_columns(*table.schema)) {
      ChunkPtr chunk = view.segment->chunk(column);
      bytes += chunk->layout().values.size() + chunk->layout().offsets.size() + chunk->layout().entries.size();
    }
  }
  return bytes;
}

uint64_t estimate_memory_bytes(Connection& connection) {
  return on_current_table(connection, [](Table& table, CallContext&) {
    if (table.database()->in_memory()) return bytes_in_chunks(*table.snapshot());
    if (uint64_t bytes = table.unflushed().memtable_bytes) return bytes;
    return file_stamp(table.path()).value_or(FileStamp{}).size;
  });
}

bool has_secondary_indexes(Connection& connection) {
  return on_current_table(connection, [](Table& table, CallContext& context) {
    flush_memtable(table, context);
    return has_indexes(table, *table.schema());
  });
}

void flush(Connection& connection) {
  on_current_table(connection, [](Table& table, CallContext& context) {
    failing_as("Failed to flush", [&] { table.flush(context); });
  });
}

void set_auto_flush(Connection& connection, uint64_t rows, uint64_t bytes) {
  connection.auto_flush = {rows, bytes};
  on_current_table(connection, [&](Table& table, CallContext&) { table.set_auto_flush({rows, bytes}); });
}

std::pair<uint64_t, uint64_t> get_auto_flush(Connection& connection) {
  return {connection.auto_flush.rows, connection.auto_flush.bytes};
}

bool set_compression(Connection& connection, std::string_view name) {
  auto found = std::ranges::find(kCodecNames, equals_ignoring_case(name, "zstandard") ? "zstd" : ascii_lower(name));
  if (found == kCodecNames.end()) {
    throw Exception{PyExc_ValueError, "Invalid compression type '", name, "'. Use 'none', 'lz4', or 'zstd'."};
  }
  auto codec = static_cast<BlockCodec>(found - kCodecNames.begin());
  return on_current_table(
      connection,
      [&](Table& table, CallContext& context) {
        TableWriter writer(table.shared_from_this(), context);
        bool is_empty = writer.set_compression(codec);
        writer.publish();
        return is_empty;
      },
      PyExc_RuntimeError);
}

std::string_view get_compression(Connection& connection) {
  BlockCodec codec = on_current_table(
      connection, [](Table& table, CallContext&) { return table.compression(); }, PyExc_RuntimeError);
  return kCodecNames[static_cast<size_t>(codec)];
}

}  // namespace

std::vector<Callable> state_methods() {
  return {
      method<row_count>("row_count()",
                        "Return the number of rows in the current table, without the changes of an open\n"
                        "transaction."),
      method<row_count>("count_rows()", "The same as row_count()."),
      method<row_count>("fast_row_count()", "The same as row_count()."),
      method<fast_row_count_for>("fast_row_count_for(table_name)",
                                 "Like row_count(), for the named table. Raises ValueError if it does not exist."),
      method<resolve_table_path_for_count>(
          "resolve_table_path_for_count(table_name)",
          "Return the path of the named table's file. Raises ValueError if the table does not\n"
          "exist."),
      method<table_epoch>("_table_epoch()", "Return a counter that grows when the current table changes."),
      method<stable_table_epoch>("_stable_table_epoch()",
                                 "Return the current table epoch only when this client has no buffered\n"
                                 "write state that could make a cached analytical result incomplete.\n"
                                 "Combining both checks keeps the Python result-cache hit path to one FFI\n"
                                 "call while retaining the same visibility contract."),
      method<has_pending_memtable_rows>(
          "has_pending_memtable_rows()",
          "Tell whether rows from store_one_memtable() still wait in memory for the current\n"
          "table."),
      method<has_pending_overlay_writes>(
          "has_pending_overlay_writes()",
          "Tell whether the current table has rows in memory, or changes by id since the last\n"
          "flush()."),
      method<estimate_memory_bytes>("estimate_memory_bytes()",
                                    "Return the bytes of the current table's rows that wait in memory, or else of its\n"
                                    "file.\n\n"
                                    "For a database in memory, it is the size of the table's data."),
      method<has_secondary_indexes>("has_secondary_indexes()",
                                    "Tell whether CREATE INDEX has given the current table an index."),
      method<flush>("flush()",
                    "Save the current table, its rows in memory too, so that it survives a power cut.\n"
                    "Raises OSError on failure."),
      method<set_auto_flush>("set_auto_flush(rows=0, bytes=0)",
                             "Write the current table's rows in memory to its files when they reach this many rows\n"
                             "or bytes.\n\n"
                             "0 sets no limit."),
      method<get_auto_flush>("get_auto_flush()",
                             "Return the (rows, bytes) that set_auto_flush() was last given on this connection."),
      method<set_compression>("set_compression(compression)",
                              "Choose 'none', 'lz4' or 'zstd' for the current table. Returns False, and changes\n"
                              "nothing, if it has rows.\n\n"
                              "Raises ValueError for any other name."),
      method<get_compression>("get_compression()",
                              "Return the compression of the current table: 'none', 'lz4' or 'zstd'."),
  };
}

}  // namespace quorvane::python
