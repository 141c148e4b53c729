// Single table files, without a database around them.

#include <arrow/array.h>
#include <arrow/buffer.h>
#include <arrow/record_batch.h>
#include <arrow/util/key_value_metadata.h>

#include <algorithm>
#include <numeric>

#include "base/bits.h"
#include "data/array_writer.h"
#include "probe.h"
#include "storage/format/blob_store.h"
#include "storage/format/encoding/columns_to_arrow.h"
#include "storage/format/stored_values.h"
#include "storage/format/table_file_writer.h"

namespace quorvane::python {
namespace {

constexpr std::array<std::string_view, 3> kCodecNames = {"none", "lz4", "zstd"};
constexpr std::array<std::string_view, 6> kEncodingNames = {"absent", "sequence",   "plain",
                                                            "runs",   "bit-packed", "dictionary"};

/// Runs `body` without the interpreter lock; what goes wrong in it is an OSError.
template <class Body>
auto on_file(Body body) {
  CallContext context;
  return without_gil([&] { return raising(PyExc_OSError, [&] { return body(context); }); });
}

ColumnType column_type_named(std::string_view name) {
  return by_name<ColumnType>(name, kColumnTypes, &ColumnTypeTraits::name);
}

/// Adds the fields that the schema lacks. A field's metadata may name its column type under "type".
TableSchema with_fields(TableSchema schema, const arrow::Schema& fields) {
  for (const auto& field : fields.fields()) {
    if (field->name() == kIdColumnName) continue;
    std::optional<ColumnType> type = column_type_of(*field->type());
    if (field->HasMetadata()) type = column_type_named(take(field->metadata()->Get("type")));
    if (!type) throw Exception{PyExc_TypeError, "no column type holds ", field->ToString()};
    schema.add_column({field->name(), *type});
  }
  return schema;
}

/// Numbers the rows from `next` on, unless they bring their ids.
BatchPtr with_ids(const BatchPtr& batch, int64_t& next) {
  if (batch->num_columns() > 0 && batch->column_name(0) == kIdColumnName) return batch;
  FixedWriter<int64_t> ids(arrow::int64(), batch->num_rows());
  std::iota(ids.data(), ids.data() + batch->num_rows(), std::exchange(next, next + batch->num_rows()));
  return take(batch->AddColumn(0, std::string(kIdColumnName), ids.finish()));
}

void write(Path path, Batches rows, std::string_view compression, bool sync) {
  const TableSchema schema = with_fields({}, *rows.schema);
  const WriteOptions options{.flags = by_name<uint32_t>(compression, kCodecNames), .sync = Sync{sync}};
  int64_t next_id = 1;
  auto next = rows.batches.begin();
  BatchSource source = [&] { return next == rows.batches.end() ? nullptr : with_ids(*next++, next_id); };
  on_file([&](CallContext& context) {
    write_table(path, schema, rows.batches.empty() ? nullptr : source, options, context);
  });
}

void append(Path path, Batches rows, std::optional<size_t> replaces, bool sync) {
  on_file([&](CallContext& context) {
    const ImagePtr now = open_table_file(path);
    int64_t next_id = 1;
    for (const SegmentPtr& segment : now->segments)
      next_id = std::max<int64_t>(next_id, number_of(segment->max_id()) + 1);
    FileChange change{.schema = std::make_shared<TableSchema>(with_fields(*now->footer.schema, *rows.schema))};
    if (replaces) change.groups.push_back({replaces, nullptr});
    for (const BatchPtr& batch : rows.batches) change.groups.push_back({replaces, with_ids(batch, next_id)});
    publish(now, change, Sync{sync}, context);
  });
}

int column_named(const TableSchema& schema, std::string_view name) {
  std::optional<size_t> column = schema.column_index_by_name(name);
  if (!column && name != kIdColumnName) throw Error{ErrorKind::not_found, "Column not found: ", name};
  return column ? static_cast<int>(*column) : kIdColumn;
}

struct Part {
  SegmentPtr segment;
  int64_t first;
  int64_t count;
  std::vector<uint16_t> selected;
};

/// Returns the live rows among the stored positions that `wanted` lists, or among all.
std::vector<Part> parts_of(const TableImage& image, const std::optional<std::vector<uint64_t>>& wanted) {
  std::vector<Part> parts;
  uint64_t position = 0;
  for (const SegmentPtr& segment : image.segments) {
    const uint64_t* deleted = segment->stored_deletions();
    for (int64_t first = 0; first < segment->rows(); first += kMorselRows) {
      Part part{segment, first, std::min(kMorselRows, segment->rows() - first)};
      for (int64_t i = 0; (deleted || wanted) && i < part.count; ++i) {
        if (deleted && get_bit(deleted, first + i)) continue;
        if (!wanted || std::ranges::binary_search(*wanted, position + first + i)) part.selected.push_back(i);
      }
      if (deleted || wanted) part.count = std::ssize(part.selected);
      parts.push_back(std::move(part));
    }
    position += segment->rows();
  }
  return parts;
}

BatchPtr read_parts(const TableSchema& schema, std::span<const int> columns, std::span<const Part> parts,
                    CallContext& context) {
  arrow::FieldVector fields;
  std::vector<TypePtr> types;
  for (int column : columns) {
    const Column shown = column == kIdColumn ? Column{"_id", ColumnType::int64} : schema.columns[column];
    fields.push_back(arrow::field(shown.name, types.emplace_back(shown.arrow_type()), column != kIdColumn));
  }
  std::vector<int64_t> counts;
  for (const Part& part : parts) counts.push_back(part.count);
  auto open_part = [&](size_t i) {
    const RowSelection rows{parts[i].first, parts[i].count,
                            parts[i].selected.empty() ? nullptr : parts[i].selected.data()};
    std::vector<ChunkRows> chunks;
    for (int column : columns) chunks.push_back({parts[i].segment->chunk(column), rows});
    return chunks;
  };
  return make_batch(arrow::schema(fields), std::reduce(counts.begin(), counts.end()),
                    columns_to_arrow(types, counts, open_part, context));
}

BatchPtr read(Path path, std::optional<std::vector<std::string>> names, std::optional<std::vector<uint64_t>> positions,
              bool after_power_cut) {
  return on_file([&](CallContext& context) {
    const ImagePtr image = after_power_cut ? open_at_last_whole_footer(path) : open_table_file(path);
    if (!image) throw Error{ErrorKind::invalid_data, "No whole footer"};
    const TableSchema& schema = *image->footer.schema;
    std::vector<int> columns(names ? names->size() : schema.columns.size() + 1);
    for (int i = 0; i < std::ssize(columns); ++i) columns[i] = names ? column_named(schema, (*names)[i]) : i - 1;
    return read_parts(schema, columns, parts_of(*image, positions), context);
  });
}

Object read_blob(Path path, std::string_view column, uint64_t id, uint64_t offset, uint64_t length) {
  const BufferPtr bytes = on_file([&](CallContext&) {
    const ImagePtr image = open_table_file(path);
    for (const SegmentPtr& segment : image->segments) {
      std::optional<uint32_t> row = segment->find(RowId{id});
      if (!row) continue;
      ChunkPtr cells = segment->chunk(column_named(*image->footer.schema, column));
      if (!cells->blobs() || cells->is_null(*row)) return BufferPtr();
      return cells->blobs()->read_blob_range_bytes(cells->text(*row), offset, length);
    }
    throw Error{ErrorKind::not_found, "Row not found: ", id};
  });
  return bytes ? Object(PyBytes_FromStringAndSize(bytes->data_as<char>(), bytes->size())) : Object::none();
}

std::string describe_column(const Segment& segment, int position, const Column& column) {
  const ChunkPtr chunk = segment.chunk(position);
  std::string text =
      concat("  ", column.name, ": ", traits(column.type).name, ", ",
             kEncodingNames[static_cast<size_t>(chunk->encoding())], ", ", chunk->layout().size, " bytes");
  if (const ZoneMap* zone = segment.zone(position)) {
    text += zone->is_float ? concat(", from ", zone->float_min(), " to ", zone->float_max())
                           : concat(is_text(column.type) ? ", lengths from " : ", from ", zone->min, " to ", zone->max);
  }
  return text + (chunk->has_nulls() ? ", NULLs\n" : "\n");
}

std::string describe(Path path) {
  return on_file([&](CallContext&) {
    const ImagePtr image = open_table_file(path);
    const TableFileHeader& header = image->header;
    std::string text = concat("version ", header.version, ", ", header.live_rows, " rows, ", header.column_count,
                              " columns, compression ", kCodecNames[static_cast<size_t>(header.codec())],
                              ", footer at ", header.footer_offset, '\n');
    for (size_t i = 0; const RowGroupMeta& group : image->footer.row_groups) {
      const Segment& segment = *image->segments[i];
      const ChunkPtr keeps_body_open = segment.chunk(kIdColumn);
      text += concat("group ", i++, ": ", group.rows, " rows, ", group.deleted_count, " deleted, ids ",
                     number_of(group.min_id), " to ", number_of(group.max_id), ", ", group.length, " bytes at ",
                     group.offset, '\n');
      for (int column = 0; group.rows > 0 && column < std::ssize(image->footer.schema->columns); ++column) {
        text += describe_column(segment, column, image->footer.schema->columns[column]);
      }
    }
    return text;
  });
}

ArrayPtr encode_vectors(ArrayPtr vectors, std::string_view type) {
  const Column column{"vectors", column_type_named(type), {}, Chunk(vectors).layout().dimension};
  return on_file([&](CallContext& context) { return quantize_vectors(vectors, column, context); });
}

ArrayPtr decode_vectors(ArrayPtr codes, std::string_view type, uint32_t dimension) {
  const Column column{"vectors", column_type_named(type), {}, dimension};
  if (!codes->type()->Equals(stored_type(column))) {
    throw Exception{PyExc_TypeError, "expected ", stored_type(column)->ToString()};
  }
  const auto chunk = std::make_shared<Chunk>(codes, column);
  std::vector<int64_t> counts(chunk->rows() / kMorselRows, kMorselRows);
  counts.push_back(chunk->rows() % kMorselRows);
  auto open_part = [&](int64_t i) { return std::vector<ChunkRows>{{chunk, {i * kMorselRows, counts[i]}}}; };
  return on_file(
      [&](CallContext& context) { return columns_to_arrow({{column.arrow_type()}}, counts, open_part, context)[0]; });
}

const Functions kFunctions{
    function<write>("write(path, table, compression='none', sync=False)",
                    "Writes a table file anew. A field's metadata may name its column type: {'type': 'Int8Vector'}."),
    function<append>("append(path, table, replaces=None, sync=False)",
                     "Adds rows and new columns to a table file, at its end or in the place of one group."),
    function<read>("read(path, columns=None, positions=None, after_power_cut=False)",
                   "Reads the live rows of a table file, or those among ascending stored positions."),
    function<read_blob>("read_blob(path, column, id, offset, length)", "Reads a part of one blob."),
    function<describe>("describe(path)", "Tells header, groups, and the encoding and bounds of each column."),
    function<encode_vectors>("encode_vectors(vectors, type)", "Returns the rows that a column of this type stores."),
    function<decode_vectors>("decode_vectors(codes, type, dimension)", "Turns stored rows into vectors again."),
};

}  // namespace
}  // namespace quorvane::python
