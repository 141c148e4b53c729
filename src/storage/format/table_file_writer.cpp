#include "storage/format/table_file_writer.h"

#include <arrow/array.h>
#include <arrow/buffer.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <mutex>
#include <ranges>

#include "base/error.h"
#include "base/parallel.h"
#include "data/array_writer.h"
#include "data/concatenate.h"
#include "storage/format/blob_store.h"
#include "storage/format/column_stats.h"
#include "storage/format/encoding/bit_packing.h"
#include "storage/format/encoding/chunk_write.h"
#include "storage/format/group_plan.h"
#include "storage/format/row_group.h"
#include "storage/format/schema_block.h"
#include "storage/format/stale_temporaries.h"
#include "storage/format/stored_values.h"
#include "storage/format/tally.h"

namespace quorvane {
namespace {

BufferPtr bytes_of(const RowGroupMeta& group, const TableImage& image) {
  return arrow::SliceBuffer(image.map, group.offset, group.length);
}

/// Adds groups and a footer to the end of a file. Nobody sees them until a header names that footer.
class FileAppender {
 public:
  FileAppender(const Path& path, File& file, uint64_t end, Sync sync, CallContext& context)
      : file_(file),
        end_(end),
        allow_implicit_ids_(is_temporary_path(path)),
        blobs_(path),
        sync_(sync),
        context_(context) {}

  /// Writing completes the schema: the dimensions of vectors, and which text columns have dictionaries.
  TableSchema schema;
  /// The number of leading columns whose text encoding is fixed, because a group of the file has them.
  size_t fixed_columns = 0;

  std::vector<RowGroupMeta> write_groups(std::span<const PlannedGroup> groups, BlockCodec codec) {
    if (!groups.empty()) choose_text_encodings(groups.front());
    return write_in_order(groups.size(), [&](size_t i) {
      return encode_row_group(*stored_rows(groups[i], schema), schema, {codec, allow_implicit_ids_});
    });
  }

  EncodedRowGroup encode(const ColumnEdit& edit, const TableImage& image) const {
    TableSchema edited;
    for (int column : edit.columns) edited.columns.push_back(schema.columns[column]);
    const BatchPtr rows = stored_rows({{edit.rows}, edit.rows->num_rows()}, edited);
    const RowGroupMeta& group = image.footer.row_groups[edit.group];
    return replace_sections(bytes_of(group, image), group, edit.columns, encode_row_group(*rows, edited, {}));
  }

  /// Encodes groups in parallel and writes each as soon as those before it are written.
  std::vector<RowGroupMeta> write_in_order(size_t count, FunctionRef<EncodedRowGroup(size_t)> encode) {
    std::vector<std::optional<EncodedRowGroup>> waiting(count);
    std::vector<RowGroupMeta> written;
    std::mutex writing;
    parallel_for(context_, count, [&](size_t i) {
      EncodedRowGroup encoded = encode(i);
      std::unique_lock lock(writing);
      const uint64_t start = end_;
      waiting[i] = std::move(encoded);
      while (written.size() < count && waiting[written.size()]) {
        written.push_back(write_group(*std::exchange(waiting[written.size()], std::nullopt)));
      }
      const uint64_t length = end_ - start;
      lock.unlock();
      if (sync_ == Sync::yes && length > 0) file_.start_sync(start, length);
    });
    return written;
  }

  RowGroupMeta write_empty_group(bool tagged) {
    RowGroupHead head{.columns = static_cast<uint32_t>(schema.columns.size()), .tagged = tagged};
    return write_group({head, {}, {.length = kRowGroupHeadSize}});
  }

  /// Returns where the bytes start.
  uint64_t append(std::string_view bytes) {
    file_.write(end_, bytes);
    return std::exchange(end_, end_ + bytes.size());
  }

 private:
  RowGroupMeta write_group(EncodedRowGroup group) {
    group.meta.offset = append(serialize_row_group_head(group.head));
    for (const BufferPtr& slice : group.body) append(std::string_view(*slice));
    return std::move(group.meta);
  }

  ArrayPtr stored_column(const PlannedGroup& group, int position, const Column& column) const {
    std::vector<ArrayPtr> slices;
    for (const BatchPtr& slice : group.slices) {
      ArrayPtr values = position + 1 < slice->num_columns() ? slice->column(position + 1)
                                                            : make_null_array(arrow::null(), slice->num_rows());
      slices.push_back(to_stored_form(values, column, blobs_, sync_, context_));
    }
    return slices.size() == 1 ? slices.front() : concatenate(stored_type(column), slices, context_);
  }

  BatchPtr stored_rows(const PlannedGroup& group, const TableSchema& of) const {
    std::vector<ArrayPtr> ids;
    for (const BatchPtr& slice : group.slices) ids.push_back(slice->column(0));
    std::vector<ArrayPtr> columns{concatenate(arrow::int64(), ids, context_)};
    for (int i = 0; i < std::ssize(of.columns); ++i) columns.push_back(stored_column(group, i, of.columns[i]));
    arrow::FieldVector fields;
    for (const ArrayPtr& column : columns) fields.push_back(arrow::field("", column->type()));
    return arrow::RecordBatch::Make(arrow::schema(std::move(fields)), group.rows, std::move(columns));
  }

  void choose_text_encodings(const PlannedGroup& first) {
    const size_t fixed = std::exchange(fixed_columns, schema.columns.size());
    parallel_for_rows(context_, first.rows, schema.columns.size() - fixed, [&](size_t i) {
      Column& column = schema.columns[fixed + i];
      if (!is_text(column.type)) return;
      const bool pays = dictionary_pays(Chunk(stored_column(first, fixed + i, column)));
      column.type = pays ? ColumnType::string_dict : ColumnType::string;
    });
  }

  File& file_;
  uint64_t end_;
  bool allow_implicit_ids_;
  BlobStore blobs_;
  Sync sync_;
  CallContext& context_;
};

/// Returns the next schema of a file, with what only the stored groups can say about the columns that it had before.
TableSchema continued(const TableSchema& before, TableSchema next) {
  if (next.columns.size() < before.columns.size() ||
      !std::ranges::equal(before.columns, std::span(next.columns).first(before.columns.size()), same_column_type,
                          &Column::type, &Column::type)) {
    throw Error{ErrorKind::invalid_input, "To drop a column or change its type, the table must be written anew"};
  }
  for (size_t i = 0; i < before.columns.size(); ++i) {
    next.columns[i].type = before.columns[i].type;
    if (before.columns[i].dimension > 0) next.columns[i].dimension = before.columns[i].dimension;
  }
  return next;
}

/// Tallies group by group, as a query of the finished file would.
void add_to_tally(std::span<const PlannedGroup> groups, int position, const Column& column, Tally& tally,
                  CallContext& context) {
  if (!has_column_stats(column.type)) return;
  for (const PlannedGroup& group : groups) {
    std::vector<ArrayPtr> slices;
    for (const BatchPtr& slice : group.slices) {
      const bool has_values =
          position + 1 < slice->num_columns() && slice->column(position + 1)->null_count() < slice->num_rows();
      slices.push_back(has_values ? slice->column(position + 1)
                                  : make_null_array(column.arrow_type(), slice->num_rows()));
    }
    const Chunk values(slices.size() == 1 ? slices.front() : concatenate(column.arrow_type(), slices, context));
    for (const Tally& morsel : tally_morsels(values)) tally.merge(morsel);
  }
}

}  // namespace

bool can_edit_columns(const TableImage& image, size_t position, std::span<const int> columns, uint64_t added_bytes) {
  const RowGroupMeta& group = image.footer.row_groups[position];
  return image.header.codec() == BlockCodec::none && group.length + added_bytes <= kMaxCompressedBody &&
         can_replace_sections(std::string_view(*bytes_of(group, image)), group, columns);
}

class StreamingChange::State {
 public:
  State(ImagePtr now, Sync sync, CallContext& context)
      : now_(std::move(now)),
        file_(now_->path, File::Mode::write),
        appender_(now_->path, file_, file_.size(), sync, context),
        header_(now_->header),
        needs_footer_(header_.footer_offset == 0),
        sync_(sync),
        context_(context) {
    if (header_.version != TableFileHeader{}.version) {
      throw Error{ErrorKind::invalid_data, "write_row_group_to_disk requires V4 format file"};
    }
    if (!file_.stamp().same_file(now_->stamp)) {
      throw Error{ErrorKind::io, "Table file '", now_->path.native(), "' was replaced while it was being changed"};
    }
    appender_.schema = *now_->footer.schema;
    appender_.fixed_columns = appender_.schema.columns.size();
    for (const RowGroupMeta& group : now_->footer.row_groups) places_.push_back({group});
    places_.emplace_back();
  }

  void add(const FileChange& change) {
    header_.flags = change.flags.value_or(header_.flags);
    if (!change.schema && change.groups.empty()) return;
    note_new_footer();
    if (change.schema) appender_.schema = continued(appender_.schema, *change.schema);
    for (const GroupEdit& edit : change.groups) {
      if (edit.rows) accept_batch(*edit.rows, appender_.schema);
      if (edit.replaces) places_.at(*edit.replaces).clear();
    }
    if (std::ranges::all_of(places_ | std::views::join, [](const RowGroupMeta& group) { return group.rows == 0; })) {
      appender_.fixed_columns = 0;
    }
    write(change.groups);
  }

  void edit_columns(size_t count, FunctionRef<ColumnEdit(size_t)> edit_for) {
    note_new_footer();
    std::vector<size_t> groups(count);
    std::vector<RowGroupMeta> written = appender_.write_in_order(count, [&](size_t i) {
      const ColumnEdit edit = edit_for(i);
      groups[i] = edit.group;
      return appender_.encode(edit, *now_);
    });
    for (size_t i = 0; i < count; ++i) places_[groups[i]] = {std::move(written[i])};
  }

  ImagePtr unpublished() {
    appender_.append(std::string(kSpareBytes, '\0'));
    V4Footer footer = next_footer();
    const TableFileHeader header = header_for(header_, footer, 0);
    return make_table_image(now_->path, file_, header, std::move(footer), now_);
  }

  void write_footer() {
    if (!std::exchange(needs_footer_, false)) return;
    V4Footer footer = next_footer();
    if (footer.row_groups.empty()) footer.row_groups.push_back(appender_.write_empty_group(true));
    const uint64_t offset = appender_.append(serialize_v4_footer(footer, Trailer::twice));
    if (sync_ == Sync::yes) file_.sync();
    const TableFileHeader header = header_for(header_, footer, offset);
    now_ = make_table_image(now_->path, file_, header, std::move(footer), now_);
  }

  ImagePtr publish() {
    write_footer();
    auto image = std::make_shared<TableImage>(*now_);
    image->header.flags = header_.flags;
    write_header(image->header);
    image->stamp = file_.stamp();
    return image;
  }

 private:
  void note_new_footer() {
    if (!std::exchange(needs_footer_, true)) remove_file(column_stats_path(now_->path));
  }

  void write(std::span<const GroupEdit> edits) {
    std::vector<std::vector<PlannedGroup>> plans = map_ordered(context_, edits.size(), [&](size_t i) {
      GroupPlanner planner;
      if (edits[i].rows) planner.add(edits[i].rows, appender_.schema, context_);
      return planner.take_all();
    });
    auto all = plans | std::views::join;
    std::vector<RowGroupMeta> written = appender_.write_groups(std::vector(all.begin(), all.end()), header_.codec());
    auto next = written.begin();
    for (size_t i = 0; i < edits.size(); ++i) {
      auto& place = places_[edits[i].replaces.value_or(places_.size() - 1)];
      for (size_t count = plans[i].size(); count > 0; --count) place.push_back(std::move(*next++));
    }
  }

  V4Footer next_footer() const {
    auto groups = places_ | std::views::join;
    return {std::make_shared<TableSchema>(appender_.schema), {groups.begin(), groups.end()}};
  }

  /// A write that fails may have stored a part, so the old header is put back: an error means that nothing changed.
  void write_header(const TableFileHeader& header) {
    const std::string before = file_.read(0, kFileHeaderSize);
    try {
      file_.write(0, serialize_file_header(header));
    } catch (const Error&) {
      file_.write(0, before);
      throw;
    }
  }

  ImagePtr now_;
  File file_;
  FileAppender appender_;
  TableFileHeader header_;
  std::vector<std::vector<RowGroupMeta>> places_;  // What replaces each old group, then the appended groups.
  bool needs_footer_;
  Sync sync_;
  CallContext& context_;
};

StreamingChange::StreamingChange(ImagePtr now, Sync sync, CallContext& context)
    : state_(std::make_unique<State>(std::move(now), sync, context)) {}

StreamingChange::~StreamingChange() = default;

void StreamingChange::add(const FileChange& change) { state_->add(change); }

void StreamingChange::edit_columns(size_t count, FunctionRef<ColumnEdit(size_t)> edit) {
  state_->edit_columns(count, edit);
}

ImagePtr StreamingChange::unpublished() { return state_->unpublished(); }

void StreamingChange::write_footer() { state_->write_footer(); }

ImagePtr StreamingChange::publish() { return state_->publish(); }

ImagePtr publish(const ImagePtr& now, const FileChange& change, Sync sync, CallContext& context) {
  StreamingChange streaming(now, sync, context);
  streaming.add(change);
  return streaming.publish();
}

ImagePtr write_table(const Path& path, const TableSchema& schema, const BatchSource& source,
                     const WriteOptions& options, CallContext& context) {
  serialize_table_schema(schema);  // Refuses what cannot be stored before any row is written.
  const uint64_t created = options.created_secs.value_or(context.now.time_since_epoch() / std::chrono::seconds(1));
  TableFileHeader header{.flags = options.flags, .created_secs = created, .modified_secs = created};
  TemporaryFile temporary(path);
  FileAppender appender(path, temporary.file(), kFileHeaderSize, options.sync, context);
  appender.schema = schema;

  V4Footer footer;
  std::vector<Tally> tallies(schema.columns.size());
  auto write = [&](const std::vector<PlannedGroup>& groups) {
    // The statistics keep those workers busy that would wait for the file.
    parallel_for(context, groups.empty() ? 0 : 1 + tallies.size(), [&](size_t task) {
      if (task > 0) return add_to_tally(groups, task - 1, schema.columns[task - 1], tallies[task - 1], context);
      std::ranges::move(appender.write_groups(groups, header.codec()), std::back_inserter(footer.row_groups));
    });
  };
  GroupPlanner planner;
  while (BatchPtr batch = source ? source() : nullptr) {
    accept_batch(*batch, appender.schema);
    planner.add(std::move(batch), appender.schema, context);
    if (planner.has_enough_for(worker_count())) write(planner.take_full());
  }
  write(planner.take_all());

  if (footer.row_groups.empty()) footer.row_groups.push_back(appender.write_empty_group(!source));
  footer.schema = std::make_shared<TableSchema>(std::move(appender.schema));
  header.rows_per_row_group = planner.rows_per_group();
  header =
      header_for(header, footer, appender.append(serialize_v4_footer(footer, source ? Trailer::once : Trailer::twice)));
  temporary.file().write(0, serialize_file_header(header));
  ImagePtr image = make_table_image(path, temporary.file(), header, std::move(footer), nullptr);

  if (options.exclusive) {
    temporary.create_target(options.sync);
  } else {
    remove_file(column_stats_path(path));
    temporary.replace_target(options.sync);
  }
  std::vector<NumericColumnStats> stats;
  for (size_t i = 0; i < tallies.size(); ++i) stats.push_back(NumericColumnStats::of(schema.columns[i], tallies[i]));
  write_column_stats_file(*image, stats);
  return image;
}

}  // namespace quorvane
