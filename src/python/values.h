// Rows and columns between Python and Arrow. Everything here needs the interpreter lock.
//
// Out: only NULL becomes None. Dates are day numbers, timestamps microseconds, vectors their float32 bytes.
//
// In: None, bool, int, float, str, bytes, and vectors as lists, tuples or numpy arrays; `coerce` decides which of them
// a column takes. A column that the schema lacks gets its type from its values, and the key "_id" is ignored.
// Conversions may run Python code, which may change the containers: they are read as they were at the start.
#pragma once

#include "base/arrow.h"
#include "data/schema.h"
#include "data/value.h"
#include "python/convert.h"

namespace quorvane::python {

Object value_to_py(const Value&);
Object array_to_py_list(const arrow::Array&);

/// Returns a dict with a list for each column.
Object columns_to_py_dict(const arrow::RecordBatch&);

/// Returns a list with a dict for each row.
Object rows_to_py_list(const arrow::RecordBatch&);

/// A numeric argument: an Int64 if Python gave an integer in its range, else a Float64.
struct Number {
  Value value;
};

template <>
struct Convert<Number> {
  static Number from(PyObject*);
};

/// The TypeError for an object that no column takes, or the ValueError for a value that its column doesn't.
struct Unstorable : Exception {
  using Exception::Exception;
};

/// Returns a key of a row, or throws a TypeError if it is no str.
std::string_view column_name_of(PyObject* key);

/// Returns one cell, coerced to the column's type.
Value read_cell(PyObject*, const Column&);

/// Reads a list or tuple of dicts. Where only some rows name a column, the others get its default or NULL.
BatchPtr py_rows_to_batch(PyObject* dicts, const TableSchema&);

/// Returns a copy of a row in which a sequence of numbers from 0 to 255 is bytes, if the table lacks its column.
Object with_bytes_for_new_columns(PyObject* row, const TableSchema&);

/// Reads a dict of lists of one length.
BatchPtr py_columns_to_batch(PyObject* lists, const TableSchema&);

/// Returns the length of those lists, or throws a ValueError if they are no lists or differ in length.
int64_t count_py_column_rows(PyObject* lists);

}  // namespace quorvane::python
