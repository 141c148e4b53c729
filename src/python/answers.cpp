#include "python/answers.h"

#include <arrow/buffer.h>
#include <arrow/c/bridge.h>
#include <arrow/c/helpers.h>
#include <arrow/io/memory.h>
#include <arrow/ipc/writer.h>
#include <arrow/record_batch.h>
#include <arrow/util/byte_size.h>

#include <map>

#include "python/values.h"
#include "storage/format/segment.h"

namespace quorvane::python {
namespace {

/// Owns the C data interface structures whose addresses Python code holds. The interpreter lock guards it.
template <class Structure>
class ExportedStructures {
 public:
  uint64_t keep(const Structure& structure) {
    auto held = std::make_unique<Structure>(structure);
    auto address = reinterpret_cast<uint64_t>(held.get());
    structures_.emplace(address, std::move(held));
    return address;
  }

  bool contains(uint64_t address) const { return address == 0 || structures_.contains(address); }

  void free(uint64_t address) {
    auto node = structures_.extract(address);
    // An importer has moved the contents out and cleared `release`.
    if (node && node.mapped()->release) node.mapped()->release(node.mapped().get());
  }

 private:
  std::map<uint64_t, std::unique_ptr<Structure>> structures_;
};

ExportedStructures<ArrowSchema> schemas;
ExportedStructures<ArrowArray> arrays;

/// Returns the column name of a cell. The names of the most recent schema are cached, since they make up most of a
/// row's memory. The interpreter lock guards the cache, which is leaked because it outlives the interpreter.
Object name_of(const PlainRows& row, size_t cell) {
  static SchemaPtr& schema = *new SchemaPtr;
  static std::vector<Object>& names = *new std::vector<Object>;
  if (schema != row.schema) {
    names.assign(row.schema->columns.size() + 1, {});
    schema = row.schema;
  }
  int column = row.columns[cell];
  Object& name = column == kIdColumn ? names.back() : names[column];
  if (!name) name = to_python(column == kIdColumn ? kIdColumnName : schema->columns[column].name);
  return name;
}

/// The keys of the dicts that `execute` returns. Making and hashing them anew would show in a short statement.
/// They are leaked, because they outlive the interpreter.
struct ResultKeys {
  Object columns_dict = to_python("columns_dict");
  Object columns = to_python("columns");
  Object rows = to_python("rows");
  Object rows_affected = to_python("rows_affected");
};

const ResultKeys& result_keys() {
  static const ResultKeys& keys = *new ResultKeys;
  return keys;
}

}  // namespace

Object columns_result(const Object& columns, uint64_t rows_affected) {
  return Dict().set(result_keys().columns_dict, columns).set(result_keys().rows_affected, rows_affected);
}

Object count_result(const char* name, uint64_t count) {
  std::vector<const char*> columns;
  std::vector<std::vector<uint64_t>> rows;
  if (name) {
    columns = {name};
    rows = {{count}};
  }
  const ResultKeys& keys = result_keys();
  return Dict().set(keys.columns, columns).set(keys.rows, rows).set(keys.rows_affected, 0);
}

Object ids_to_py_rows(const BatchPtr& rows) {
  return rows ? columns_result(columns_to_py_dict(*rows), rows->num_rows()) : columns_result(Dict());
}

Object columns_result(const PlainRows& rows) {
  const size_t width = rows.columns.size(), count = rows.cells.size() / width;
  Dict columns;
  for (size_t i = 0; i < width; ++i) {
    const Object list(PyList_New(count));
    for (size_t row = 0; row < count; ++row)
      PyList_SET_ITEM(list.get(), row, value_to_py(rows.cells[row * width + i]).release());
    columns.set(name_of(rows, i), list);
  }
  return columns_result(columns);
}

Object Convert<SingleRow>::to(const SingleRow& row) {
  Dict cells;
  for (size_t i = 0; i < row.cells.size(); ++i) cells.set(name_of(row, i), value_to_py(row.cells[i]));
  return cells;
}

ExportedBatch export_batch(const arrow::RecordBatch& batch) {
  ArrowSchema schema;
  ArrowArray array;
  arrow::Status status = arrow::ExportRecordBatch(batch, &array, &schema);
  if (!status.ok()) throw Exception{PyExc_RuntimeError, "FFI export failed: ", status.message()};
  return {schemas.keep(schema), arrays.keep(array)};
}

void free_exported_batch(ExportedBatch addresses) {
  auto [schema, array] = addresses;
  if (!schemas.contains(schema) || !arrays.contains(array)) {
    throw Exception{PyExc_ValueError, "These are not the addresses of an exported batch, or it was freed already"};
  }
  schemas.free(schema);
  arrays.free(array);
}

BufferPtr serialize_ipc(const arrow::RecordBatch& batch) {
  auto step = [](std::string_view name, const arrow::Status& status) {
    if (!status.ok()) throw Error{ErrorKind::other, "IPC ", name, " error: ", status.message()};
  };
  auto options = arrow::ipc::IpcWriteOptions::Defaults();
  options.alignment = 64;
  auto sink = take(arrow::io::BufferOutputStream::Create(arrow::util::TotalBufferSize(batch) + 1024));
  auto writer = arrow::ipc::MakeStreamWriter(sink, batch.schema(), options);
  step("writer", writer.status());
  step("write", (*writer)->WriteRecordBatch(batch));
  step("finish", (*writer)->Close());
  return take(sink->Finish());
}

Object Convert<BufferPtr>::to(const BufferPtr& buffer) {
  return Object(PyBytes_FromStringAndSize(buffer->data_as<char>(), buffer->size()));
}

}  // namespace quorvane::python
