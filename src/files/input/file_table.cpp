#include "files/input/file_table.h"

#include <arrow/type.h>

#include "data/array_writer.h"

namespace quorvane {
namespace {

class CountTable final : public FileTable {
 public:
  explicit CountTable(RowCounter counter) : counter_(std::move(counter)) {
    schema_ = arrow::schema({arrow::field("count", arrow::int64())});
  }

  size_t morsels() const override { return 1; }

  MorselReader scan(FileScan scan, CallContext& context) const override {
    return [this, scan, &context](size_t, Emit emit) {
      FixedWriter<int64_t> count(arrow::int64(), 1);
      count[0] = counter_(context);
      emit(make_batch(schema_of(scan.columns), 1, std::vector(scan.columns.size(), count.finish())));
    };
  }

 private:
  RowCounter counter_;
};

}  // namespace

ArrowSchemaPtr FileTable::schema_of(const std::vector<int>& columns) const {
  arrow::FieldVector fields;
  for (int column : columns) fields.push_back(schema_->field(column));
  return arrow::schema(std::move(fields));
}

FileTablePtr count_as_table(RowCounter counter) { return std::make_shared<CountTable>(std::move(counter)); }

void refuse_too_many_columns(std::string_view path) {
  throw Error{ErrorKind::invalid_data, "File '", path, "' has more than ", kMostFileColumns, " columns"};
}

void refuse_invalid_utf8(std::string_view path, uint64_t row, std::string_view column) {
  throw Error{ErrorKind::invalid_data, concat("Row ", row, ", column '", column, "' of '", path,
                                              "' is not valid UTF-8; convert the file to UTF-8 first")};
}

}  // namespace quorvane
