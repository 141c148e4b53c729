#include "files/output/export_table.h"

#include <arrow/buffer.h>
#include <arrow/record_batch.h>

#include "base/error.h"
#include "base/parallel.h"
#include "files/output/output_file.h"
#include "files/output/table_blocks.h"
#include "files/output/text_rows.h"
#include "files/parquet/parquet_library.h"

namespace quorvane {
namespace {

constexpr size_t kBlocksPerTextRound = 32;
constexpr size_t kBlocksPerRowGroup = 32;

/// One task of each round writes the text of the round before, while the others format.
void write_text(TableBlocks& blocks, const TextFormat& format, OutputFile& file, CallContext& context) {
  file.append(format.header);
  std::vector<PoolVector<char>> formatted;
  do {
    const std::vector<Selection> round = blocks.next(kBlocksPerTextRound);
    const auto finished = std::exchange(formatted, std::vector<PoolVector<char>>(round.size()));
    parallel_for(context, round.size() + 1, [&](size_t task) {
      if (task > 0)
        formatted[task - 1] = format.format(*blocks.read({&round[task - 1], 1}));
      else
        for (const PoolVector<char>& text : finished) file.append({text.data(), text.size()});
    });
  } while (!formatted.empty());
  file.finish();
}

/// Collects what the Parquet writer produces, so that another task can write it to the file.
class PendingOutput final : public arrow::io::OutputStream {
 public:
  arrow::Status Write(const BufferPtr& bytes) override {
    size_ += buffers_.emplace_back(bytes)->size();
    return arrow::Status::OK();
  }

  arrow::Status Write(const void* bytes, int64_t size) override {
    return Write(arrow::Buffer::FromString(std::string(static_cast<const char*>(bytes), size)));
  }

  arrow::Result<int64_t> Tell() const override { return size_; }
  bool closed() const override { return false; }
  arrow::Status Close() override { return arrow::Status::OK(); }

  std::vector<BufferPtr> take() { return std::exchange(buffers_, {}); }

 private:
  std::vector<BufferPtr> buffers_;
  int64_t size_ = 0;
};

void write_buffers(const std::vector<BufferPtr>& buffers, OutputFile& file, std::string_view failure) try {
  for (const BufferPtr& bytes : buffers) file.append(std::string_view(*bytes));
} catch (const Error& error) {
  if (error.kind() == ErrorKind::interrupted) throw;
  throw Error{error.kind(), failure, "External: ", error.what()};
}

}  // namespace

void export_table_to_file(const Snapshot& table, const std::string& path, std::string_view format_word,
                          const FileOptions& options, CallContext& context) {
  const std::optional<FileFormat> format = format_named(format_word);
  if (!format) throw Error{ErrorKind::unsupported, "Unsupported COPY TO format: ", format_word};
  if (format == FileFormat::parquet) return export_table_to_parquet(table, path, context);

  TableBlocks blocks(table, context);
  OutputFile file(path, format == FileFormat::json ? "JSON" : "CSV", context);
  if (format == FileFormat::json) return write_text(blocks, json_lines_format(*blocks.schema()), file, context);
  std::string_view delimiter = delimiter_option(options);
  if (delimiter.empty()) delimiter = format_word == "TSV" ? "\t" : ",";
  delimiter = delimiter.substr(0, next_character(delimiter, 0));
  write_text(blocks, csv_format(*blocks.schema(), delimiter, has_header(options)), file, context);
}

void export_table_to_parquet(const Snapshot& table, const std::string& path, CallContext& context) {
  constexpr std::string_view kWriteFailure = "Parquet write error: ", kCloseFailure = "Parquet close error: ";
  auto require = [](const arrow::Status& status, std::string_view failure) {
    if (!status.ok()) throw Error{ErrorKind::other, failure, "Parquet error: ", status.message()};
  };
  TableBlocks blocks(table, context);
  OutputFile file(path, "parquet", context);
  const auto output = std::make_shared<PendingOutput>();
  auto loop = [&](size_t tasks, FunctionRef<void(size_t)> task) { parallel_for(context, tasks, task); };
  const auto writer = parquet_library().create(output, *blocks.schema(), loop);
  require(writer.status(), "Parquet writer error: ");

  // While one row group is encoded, the next is read and the one before is written.
  auto read_group = [&] { return blocks.read(blocks.next(kBlocksPerRowGroup)); };
  for (BatchPtr next = read_group(); next->num_rows() > 0;) {
    const BatchPtr group = std::move(next);
    const std::vector<BufferPtr> encoded = output->take();
    parallel_for(context, 3, [&](size_t task) {
      if (task == 0) require((*writer)->write_row_group(*group), kWriteFailure);
      if (task == 1) next = read_group();
      if (task == 2) write_buffers(encoded, file, kWriteFailure);
    });
  }
  require((*writer)->close(), kCloseFailure);
  write_buffers(output->take(), file, kCloseFailure);
  file.finish();
}

}  // namespace quorvane
