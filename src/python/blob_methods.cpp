// Reading the cells of blob columns by row id: whole, in part, or only their descriptors.

#include <arrow/buffer.h>

#include <algorithm>

#include "base/bytes.h"
#include "python/answers.h"
#include "python/connection.h"
#include "storage/format/blob_store.h"
#include "storage/format/segment.h"

namespace quorvane::python {
namespace {

/// Returns the descriptor of a live row's blob. A value that is in no row group yet counts as inline.
std::optional<std::string> find_descriptor(const Snapshot& snapshot, int column, RowId id) {
  std::optional<RowPlace> place = snapshot.locate(id);
  if (!place) return {};
  const SegmentView& view = snapshot.segments[place->segment];
  ChunkPtr chunk = view.segment->chunk(column, ReadPattern::point);
  if (chunk->blobs() && !(view.patches && view.patches->cell(column, place->row))) {
    if (chunk->is_null(place->row)) return {};
    return std::string(chunk->text(place->row));
  }
  Value cell = snapshot.cell(*place, column);
  if (cell.is_null()) return {};
  const std::string& bytes = cell.as_bytes();
  return encode_blob_descriptor({BlobMode::in_line, bytes.size(), crc32(bytes), bytes});
}

/// Returns `read(store, descriptor, position in ids)` for each id that has a blob in the column.
template <class T, class Read>
std::vector<std::optional<T>> read_cells(const Connection& connection, std::string_view name,
                                         const std::vector<int64_t>& ids, Read read) {
  if (name.empty()) return {};
  std::vector<std::optional<T>> results(ids.size());
  if (std::ranges::all_of(ids, [](int64_t id) { return id < 0; })) return results;
  on_current_table(connection, [&](Table& table, CallContext&) {
    SnapshotPtr snapshot = table.snapshot();
    std::optional<size_t> column = snapshot->schema->column_index_by_name(name);
    if (!column || snapshot->schema->columns[*column].type != ColumnType::blob) return;
    BlobStore store(table.path());
    for (size_t i = 0; i < ids.size(); ++i) {
      if (auto cell = find_descriptor(*snapshot, *column, row_id_from(ids[i]))) results[i] = read(store, *cell, i);
    }
  });
  return results;
}

template <class T>
std::optional<T> only(std::vector<std::optional<T>> results) {
  return results.empty() ? std::nullopt : std::move(results[0]);
}

using Blobs = std::vector<std::optional<BufferPtr>>;

Blobs read_blobs(Connection& connection, std::string_view column, const std::vector<int64_t>& ids) {
  return read_cells<BufferPtr>(connection, column, ids, [](const BlobStore& store, std::string_view cell, size_t) {
    BufferPtr blob = allocate_buffer(store.length(cell));
    store.read_blob_bytes(cell, blob->mutable_data_as<char>());
    return blob;
  });
}

std::optional<BufferPtr> read_blob(Connection& connection, std::string_view column, int64_t id) {
  return only(read_blobs(connection, column, {id}));
}

Blobs read_blob_ranges(Connection& connection, std::string_view column, const std::vector<int64_t>& ids,
                       const std::vector<uint64_t>& offsets, std::optional<uint64_t> length) {
  if (ids.size() != offsets.size()) throw Exception{PyExc_ValueError, "ids and offsets must have the same length"};
  return read_cells<BufferPtr>(connection, column, ids, [&](const BlobStore& store, std::string_view cell, size_t i) {
    return store.read_blob_range_bytes(cell, offsets[i], length.value_or(UINT64_MAX));
  });
}

std::optional<BufferPtr> read_blob_range(Connection& connection, std::string_view column, int64_t id, uint64_t offset,
                                         std::optional<uint64_t> length) {
  return only(read_blob_ranges(connection, column, {id}, {offset}, length));
}

Blobs read_descriptors(const Connection& connection, std::string_view column, const std::vector<int64_t>& ids) {
  return read_cells<BufferPtr>(connection, column, ids, [](const BlobStore&, std::string& cell, size_t) {
    return arrow::Buffer::FromString(std::move(cell));
  });
}

std::optional<BufferPtr> read_blob_descriptor(Connection& connection, std::string_view column, int64_t id) {
  return only(read_descriptors(connection, column, {id}));
}

std::optional<Object> describe(std::string_view cell) {
  static constexpr std::array kModeNames = {"inline", "packed", "dedicated", "external"};
  std::optional<BlobDescriptor> descriptor = parse_blob_descriptor(cell);
  if (!descriptor || descriptor->mode > BlobMode::external) return {};
  return Dict()
      .set("mode", kModeNames[static_cast<size_t>(descriptor->mode)])
      .set("length", descriptor->length)
      .set("checksum", descriptor->checksum)
      .set("locator_length", descriptor->locator.size());
}

std::vector<std::optional<Object>> read_blob_infos(Connection& connection, std::string_view column,
                                                   const std::vector<int64_t>& ids) {
  std::vector<std::optional<Object>> infos;
  for (const auto& cell : read_descriptors(connection, column, ids))
    infos.push_back(cell ? describe(std::string_view(**cell)) : std::nullopt);
  return infos;
}

std::optional<Object> read_blob_info(Connection& connection, std::string_view column, int64_t id) {
  return only(read_blob_infos(connection, column, {id}));
}

}  // namespace

std::vector<Callable> blob_methods() {
  return {
      method<read_blob>("read_blob(column, id)",
                        "Return the bytes in a blob column of one row, or None for a NULL, a missing row or\n"
                        "another kind of column."),
      method<read_blobs>("read_blobs(column, ids)", "Return a list with what read_blob() gives for each id."),
      method<read_blob_range>("read_blob_range(column, id, offset, length=None)",
                              "Return at most `length` bytes of a blob from `offset` on, or None where read_blob()\n"
                              "does."),
      method<read_blob_ranges>("read_blob_ranges(column, ids, offsets, length=None)",
                               "Return a list with what read_blob_range() gives for each id and its offset.\n\n"
                               "Raises ValueError if there are not as many offsets as ids."),
      method<read_blob_descriptor>("read_blob_descriptor(column, id)",
                                   "Return the bytes by which the table refers to a blob, or None where read_blob()\n"
                                   "does."),
      method<read_blob_info>("read_blob_info(column, id)",
                             "Return a dict of a blob's mode, length, checksum and locator_length, or None where\n"
                             "read_blob() does."),
      method<read_blob_infos>("read_blob_infos(column, ids)",
                              "Return a list with what read_blob_info() gives for each id."),
  };
}

}  // namespace quorvane::python
