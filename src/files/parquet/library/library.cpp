// The one source of libquorvane_parquet.so. It must use nothing of the engine but inline code.

#include <arrow/array.h>
#include <arrow/compute/cast.h>
#include <arrow/memory_pool.h>
#include <arrow/record_batch.h>
#include <arrow/util/config.h>
#include <arrow/util/key_value_metadata.h>
#include <arrow/util/thread_pool.h>
#include <parquet/arrow/reader.h>
#include <parquet/arrow/schema.h>
#include <parquet/arrow/writer.h>
#include <parquet/file_reader.h>
#include <parquet/metadata.h>
#include <parquet/statistics.h>

#include <algorithm>

#include "files/parquet/parquet_library.h"

namespace quorvane {
namespace {

/// Turns the exceptions of Apache Parquet into a status.
template <class F>
auto catching(F&& call) -> decltype(call()) {
  try {
    return call();
  } catch (const std::exception& error) {
    return arrow::Status::IOError(error.what());
  }
}

/// Reads a column chunk page by page, so that neither memory nor a LIMIT depends on the size of a row group.
parquet::ReaderProperties reader_properties(int64_t file_bytes, arrow::MemoryPool* page_pool) {
  parquet::ReaderProperties properties(page_pool);
  // Thrift fills a list or a string to its claimed length before it reads it. A true one has a byte for each element.
  properties.set_thrift_container_size_limit(std::min<int64_t>(properties.thrift_container_size_limit(), file_bytes));
  properties.set_thrift_string_size_limit(std::min<int64_t>(properties.thrift_string_size_limit(), file_bytes));
  properties.enable_buffered_stream();
  properties.set_buffer_size(32 << 10);
  properties.set_page_checksum_verification(true);
  return properties;
}

parquet::ArrowReaderProperties arrow_reader_properties() {
  parquet::ArrowReaderProperties properties;
  properties.set_use_threads(false);
  properties.set_pre_buffer(false);
  properties.set_arrow_extensions_enabled(false);
  properties.set_coerce_int96_timestamp_unit(arrow::TimeUnit::MICRO);
  return properties;
}

/// Tells whether keeping the chunk's dictionary pays: every batch gets a copy of it.
bool has_small_dictionary(const parquet::ColumnChunkMetaData& chunk) {
  constexpr int64_t kSmallDictionaryBytes = 64 << 10;
  auto bypasses_dictionary = [](const parquet::PageEncodingStats& pages) {
    return pages.encoding != parquet::Encoding::RLE_DICTIONARY &&
           pages.encoding != parquet::Encoding::PLAIN_DICTIONARY &&
           pages.page_type != parquet::PageType::DICTIONARY_PAGE;
  };
  return chunk.has_dictionary_page() && chunk.dictionary_page_offset() > 0 && chunk.data_page_offset() > 0 &&
         chunk.data_page_offset() - chunk.dictionary_page_offset() <= kSmallDictionaryBytes &&
         std::ranges::none_of(chunk.encoding_stats(), bypasses_dictionary);
}

/// Leaves the UTF-8 of a text column to the caller, which is faster and can name the row.
arrow::Status validate(const arrow::Array& values) {
  if (arrow::is_string(values.type_id())) return values.Validate();  // The decoder has computed the offsets itself.
  if (values.type_id() != arrow::Type::DICTIONARY) return values.ValidateFull();
  const auto& encoded = static_cast<const arrow::DictionaryArray&>(values);
  ARROW_RETURN_NOT_OK(arrow::DictionaryArray::FromArrays(encoded.indices(), encoded.dictionary()));  // Checks the keys.
  return validate(*encoded.dictionary());
}

/// Returns the most memory that the pages of a chunk need at one time, with room for writers that record sizes loosely.
int64_t page_budget(const parquet::ColumnChunkMetaData& chunk, int64_t file_bytes) {
  constexpr int64_t kSlackBytes = 16 << 20;
  return kSlackBytes + 2 * (std::clamp<int64_t>(chunk.total_compressed_size(), 0, file_bytes) +
                            std::clamp<int64_t>(chunk.total_uncompressed_size(), 0, INT32_MAX));
}

/// Reads one row group. Apache Parquet allocates whatever size a page header claims, so pages come from a capped pool.
struct GroupReader {
  explicit GroupReader(int64_t budget) : page_pool(&counted, budget) {}

  arrow::ProxyMemoryPool counted{arrow::default_memory_pool()};
  arrow::CappedMemoryPool page_pool;
  std::unique_ptr<parquet::arrow::FileReader> file;
  std::unique_ptr<parquet::arrow::FileReader> file_without_arrow_types;
};

/// The Arrow that Python 3.10 gets fails at a NULL among fixed-size lists. They are read as plain lists there, and
/// cast.
bool is_read_as_list(const arrow::DataType& type) {
  return ARROW_VERSION_MAJOR < 27 && type.id() == arrow::Type::FIXED_SIZE_LIST;
}

class Column final : public ParquetColumn {
 public:
  Column(std::shared_ptr<GroupReader> group, std::unique_ptr<arrow::RecordBatchReader> batches, TypePtr type)
      : group_(std::move(group)), batches_(std::move(batches)), type_(std::move(type)) {}

  arrow::Result<ArrayPtr> next() override {
    return catching([&]() -> arrow::Result<ArrayPtr> {
      ARROW_ASSIGN_OR_RAISE(const BatchPtr batch, batches_->Next());
      if (!batch) return nullptr;
      const ArrayPtr& values = batch->columns().front();
      ARROW_RETURN_NOT_OK(validate(*values));
      if (is_read_as_list(*type_)) return arrow::compute::Cast(*values, type_);
      return values;
    });
  }

 private:
  std::shared_ptr<GroupReader> group_;
  std::unique_ptr<arrow::RecordBatchReader> batches_;
  TypePtr type_;
};

class InputParquetFile final : public ParquetFile {
 public:
  explicit InputParquetFile(std::shared_ptr<arrow::io::RandomAccessFile> source) : source_(std::move(source)) {}

  arrow::Status read_footer() {
    ARROW_ASSIGN_OR_RAISE(file_bytes_, source_->GetSize());
    ARROW_ASSIGN_OR_RAISE(const auto reader,
                          open_reader(nullptr, arrow_reader_properties(), arrow::default_memory_pool()));
    metadata_ = reader->parquet_reader()->metadata();
    ARROW_RETURN_NOT_OK(reader->GetSchema(&schema_));
    for (const parquet::arrow::SchemaField& field : reader->manifest().schema_fields)
      add_leaves(field, leaves_.emplace_back());
    for (int group = 0; group < metadata_->num_row_groups(); ++group)
      group_rows_.push_back(metadata_->RowGroup(group)->num_rows());
    if (std::ranges::none_of(schema_->fields(), [](const auto& field) { return is_read_as_list(*field->type()); }))
      return arrow::Status::OK();
    metadata_without_arrow_types_ =
        parquet::ParquetFileReader::Open(source_, reader_properties(file_bytes_, arrow::default_memory_pool()))
            ->metadata();
    return const_cast<arrow::KeyValueMetadata&>(*metadata_without_arrow_types_->key_value_metadata())
        .Delete("ARROW:schema");
  }

  ArrowSchemaPtr schema() const override { return schema_; }
  const std::vector<int64_t>& group_rows() const override { return group_rows_; }

  std::vector<int> select_paths(const std::vector<std::string>& paths) override {
    auto is_unwanted = [&](int leaf) {
      const std::string own = metadata_->schema()->Column(leaf)->path()->ToDotString() + '.';
      return std::ranges::none_of(paths, [&](const std::string& path) { return own.starts_with(path + '.'); });
    };
    std::vector<int> fields;
    for (size_t field = 0; field < leaves_.size(); ++field) {
      if (std::ranges::all_of(leaves_[field], is_unwanted)) continue;
      std::erase_if(leaves_[field], is_unwanted);
      fields.push_back(field);
    }
    return fields;
  }

  Bounds bounds(int group, int field) const override {
    Bounds bounds;
    const arrow::Status status = catching([&] {
      const auto statistics = metadata_->RowGroup(group)->ColumnChunk(leaves_[field].at(0))->statistics();
      if (!statistics || !statistics->HasMinMax()) return arrow::Status::OK();
      return parquet::arrow::StatisticsAsScalars(*statistics, &bounds.min, &bounds.max);
    });
    return status.ok() ? bounds : Bounds{};
  }

  arrow::Result<Columns> open_columns(int group, const std::vector<int>& fields, int64_t batch_rows) const override {
    return catching([&]() -> arrow::Result<Columns> {
      parquet::ArrowReaderProperties properties = arrow_reader_properties();
      properties.set_batch_size(batch_rows);
      const auto chunks = metadata_->RowGroup(group);
      int64_t budget = 0;
      for (int field : fields) {
        for (int leaf : leaves_[field]) budget += page_budget(*chunks->ColumnChunk(leaf), file_bytes_);
        if (leaves_[field].empty()) return arrow::Status::Invalid("a group has no columns");
        const int leaf = leaves_[field].front();
        if (arrow::is_string(schema_->field(field)->type()->id()))
          properties.set_read_dictionary(leaf, has_small_dictionary(*chunks->ColumnChunk(leaf)));
      }
      const auto reader = std::make_shared<GroupReader>(budget);
      ARROW_ASSIGN_OR_RAISE(reader->file, open_reader(metadata_, properties, &reader->page_pool));
      if (metadata_without_arrow_types_) {
        ARROW_ASSIGN_OR_RAISE(reader->file_without_arrow_types,
                              open_reader(metadata_without_arrow_types_, properties, &reader->page_pool));
      }
      Columns columns;
      for (int field : fields) {
        const TypePtr& type = schema_->field(field)->type();
        const auto& file = is_read_as_list(*type) ? reader->file_without_arrow_types : reader->file;
        ARROW_ASSIGN_OR_RAISE(auto batches, file->GetRecordBatchReader({group}, leaves_[field]));
        columns.push_back(std::make_unique<Column>(reader, std::move(batches), type));
      }
      return columns;
    });
  }

 private:
  static void add_leaves(const parquet::arrow::SchemaField& field, std::vector<int>& leaves) {
    if (field.is_leaf()) leaves.push_back(field.column_index);
    for (const parquet::arrow::SchemaField& child : field.children) add_leaves(child, leaves);
  }

  arrow::Result<std::unique_ptr<parquet::arrow::FileReader>> open_reader(
      std::shared_ptr<parquet::FileMetaData> metadata, const parquet::ArrowReaderProperties& properties,
      arrow::MemoryPool* page_pool) const {
    auto pages =
        parquet::ParquetFileReader::Open(source_, reader_properties(file_bytes_, page_pool), std::move(metadata));
    return parquet::arrow::FileReader::Make(arrow::default_memory_pool(), std::move(pages), properties);
  }

  std::shared_ptr<arrow::io::RandomAccessFile> source_;
  int64_t file_bytes_ = 0;
  std::shared_ptr<parquet::FileMetaData> metadata_;
  std::shared_ptr<parquet::FileMetaData> metadata_without_arrow_types_;  // Null unless a field `is_read_as_list`.
  ArrowSchemaPtr schema_;
  std::vector<std::vector<int>> leaves_;  // For each field.
  std::vector<int64_t> group_rows_;
};

/// Lets the writer encode its columns on the engine's pool. The writer submits one task for each column and only then
/// waits, so the tasks are collected and run as one loop when the last arrives.
class ColumnExecutor final : public arrow::internal::Executor {
 public:
  ColumnExecutor(size_t columns, ParquetLibrary::ParallelFor loop) : columns_(columns), loop_(std::move(loop)) {}

  int GetCapacity() override { return static_cast<int>(columns_); }

 private:
  arrow::Status SpawnReal(arrow::internal::TaskHints, arrow::internal::FnOnce<void()> task, arrow::StopToken,
                          StopCallback&&) override {
    tasks_.push_back(std::move(task));
    if (tasks_.size() < columns_) return arrow::Status::OK();
    auto tasks = std::exchange(tasks_, {});
    return catching([&] {
      loop_(tasks.size(), [&](size_t i) { std::move(tasks[i])(); });
      return arrow::Status::OK();
    });
  }

  const size_t columns_;
  const ParquetLibrary::ParallelFor loop_;
  std::vector<arrow::internal::FnOnce<void()>> tasks_;
};

class Writer final : public ParquetWriter {
 public:
  Writer(size_t columns, ParquetLibrary::ParallelFor loop) : executor_(columns, std::move(loop)) {}

  arrow::Status open(std::shared_ptr<arrow::io::OutputStream> sink, const arrow::Schema& schema) {
    // A small limit makes the writer give up early on a dictionary for values that hardly repeat.
    const auto properties = parquet::WriterProperties::Builder()
                                .compression(parquet::Compression::SNAPPY)
                                ->dictionary_pagesize_limit(128 << 10)
                                ->build();
    const auto arrow_properties = parquet::ArrowWriterProperties::Builder()
                                      .store_schema()
                                      ->set_use_threads(true)
                                      ->set_executor(&executor_)
                                      ->build();
    return parquet::arrow::FileWriter::Open(schema, arrow::default_memory_pool(), std::move(sink), properties,
                                            arrow_properties)
        .Value(&writer_);
  }

  arrow::Status write_row_group(const arrow::RecordBatch& rows) override {
    return catching([&] {
      ARROW_RETURN_NOT_OK(writer_->NewBufferedRowGroup());
      return writer_->WriteRecordBatch(rows);
    });
  }

  arrow::Status close() override {
    return catching([&] { return writer_->Close(); });
  }

 private:
  ColumnExecutor executor_;
  std::unique_ptr<parquet::arrow::FileWriter> writer_;
};

class Library final : public ParquetLibrary {
 public:
  arrow::Result<std::unique_ptr<ParquetFile>> open(std::shared_ptr<arrow::io::RandomAccessFile> source) const override {
    auto file = std::make_unique<InputParquetFile>(std::move(source));
    ARROW_RETURN_NOT_OK(catching([&] { return file->read_footer(); }));
    return file;
  }

  arrow::Result<std::unique_ptr<ParquetWriter>> create(std::shared_ptr<arrow::io::OutputStream> sink,
                                                       const arrow::Schema& schema, ParallelFor loop) const override {
    auto writer = std::make_unique<Writer>(schema.num_fields(), std::move(loop));
    ARROW_RETURN_NOT_OK(catching([&] { return writer->open(std::move(sink), schema); }));
    return writer;
  }
};

}  // namespace
}  // namespace quorvane

const quorvane::ParquetLibrary* quorvane_parquet_library() {
  static const quorvane::Library library;
  return &library;
}
