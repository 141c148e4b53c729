// The forms in which a result reaches Python: dicts, the Arrow C data interface and Arrow IPC streams.
// Everything but `serialize_ipc` needs the interpreter lock.
#pragma once

#include "base/arrow.h"
#include "python/convert.h"
#include "python/selections.h"

namespace quorvane::python {

/// Returns {"columns_dict": columns, "rows_affected": rows_affected}.
Object columns_result(const Object& columns, uint64_t rows_affected = 0);

/// Returns the same for plain rows.
Object columns_result(const PlainRows&);

/// Returns the same for the result of `read_whole_rows`, and counts its rows as affected.
Object ids_to_py_rows(const BatchPtr&);

/// Returns the answer to a statement that gives no rows: its count under `name`, or no columns if that is null.
Object count_result(const char* name, uint64_t count);

/// Makes a dict of the row.
template <>
struct Convert<SingleRow> {
  static Object to(const SingleRow&);
};

/// The addresses of an ArrowSchema and an ArrowArray of the C data interface. Both are 0 if there is no result.
using ExportedBatch = std::pair<uint64_t, uint64_t>;

/// Puts both structures on the heap. They keep the data alive until they are imported or freed.
ExportedBatch export_batch(const arrow::RecordBatch&);

/// Frees the structures at the addresses that aren't 0. Throws a ValueError, and frees nothing, unless
/// `export_batch` returned them and they weren't freed since.
void free_exported_batch(ExportedBatch);

/// Returns the batch as a whole IPC stream.
BufferPtr serialize_ipc(const arrow::RecordBatch&);

/// Copies a buffer into a `bytes` object.
template <>
struct Convert<BufferPtr> {
  static Object to(const BufferPtr&);
};

}  // namespace quorvane::python
