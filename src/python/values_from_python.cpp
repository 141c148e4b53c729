#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <cmath>
#include <deque>
#include <span>
#include <unordered_map>

#include "base/assert.h"
#include "base/bytes.h"
#include "base/numbers.h"
#include "data/array_writer.h"
#include "data/coerce.h"
#include "data/defaults.h"
#include "python/values.h"

namespace quorvane::python {
namespace {

/// Rows and columns word their complaints about vectors differently.
enum class Given { as_rows, as_columns };

/// The column that cells are read for. A new column has the type null until it is inferred from the cells.
struct Target {
  const Column& column;
  Given given;
};

template <class Body>
auto raising_unstorable(Body body) {
  try {
    return body();
  } catch (const Error& error) {
    throw Unstorable{PyExc_ValueError, error.what()};
  }
}

// One object

std::string_view type_name(PyObject* object) { return Py_TYPE(object)->tp_name; }

[[noreturn]] void refuse_type(std::string_view type, const Target& target) {
  throw Unstorable{
      PyExc_TypeError, "Cannot store ",    type,
      " in column '",  target.column.name, "': convert it to None, bool, int, float, str, bytes or a list of numbers"};
}

[[noreturn]] void refuse_vector(std::string_view wanted, const Target& target) {
  if (target.given == Given::as_rows) {
    throw Unstorable{PyExc_ValueError, "vector must be non-empty and contain only finite values"};
  }
  throw Unstorable{PyExc_ValueError, "Vector column '", target.column.name, "' must contain ", wanted};
}

/// Clears the exception of a conversion that doesn't apply to the object. Any other exception propagates.
void clear_conversion_error() {
  for (PyObject* type : {PyExc_TypeError, PyExc_ValueError, PyExc_OverflowError, PyExc_BufferError}) {
    if (PyErr_ExceptionMatches(type)) return PyErr_Clear();
  }
  throw PendingException{};
}

/// Tells whether converting the object to a float would lose a part of it: the unit of time, the imaginary part.
bool loses_as_float(PyObject* object) {
  return std::ranges::any_of(std::array{"numpy.datetime", "numpy.timedelta", "numpy.complex"},
                             [&](const char* name) { return type_name(object).starts_with(name); });
}

std::optional<double> as_float(PyObject* object) {
  if (PyFloat_Check(object)) return PyFloat_AS_DOUBLE(object);
  if (loses_as_float(object)) return {};
  double number = PyFloat_AsDouble(object);
  if (number != -1 || !PyErr_Occurred()) return number;
  clear_conversion_error();
  return {};
}

/// Returns the int that the object stands for, or no object.
Object as_index(PyObject* object) {
  if (!PyIndex_Check(object)) return {};
  if (PyObject* integer = PyNumber_Index(object)) return Object(integer);
  clear_conversion_error();
  return {};
}

std::optional<int64_t> as_int64(PyObject* object) {
  int overflow;
  int64_t number = PyLong_AsLongLongAndOverflow(object, &overflow);
  if (number == -1 && PyErr_Occurred()) throw PendingException{};
  return overflow ? std::nullopt : std::optional(number);
}

Value read_integer(PyObject* object, const Target& target) {
  if (std::optional<int64_t> number = as_int64(object)) return Value::int64(*number);
  bool takes_floats = is_float(target.column.type) || target.column.type == ColumnType::null;
  if (auto wide = takes_floats ? as_float(object) : std::nullopt) return Value::float64(*wide);
  throw Unstorable{PyExc_ValueError, "An integer beyond 64 bits is too large for column '", target.column.name, "'"};
}

[[noreturn]] void refuse_fraction(double number, const Target& target) {
  throw Unstorable{PyExc_ValueError,       "Cannot store ",    number_to_text(number),
                   " in integer column '", target.column.name, "' without losing its fraction: round it first"};
}

/// A NaN for a text column is NULL, since that is how pandas hands over a missing text.
Value read_float(double number, const Target& target) {
  if (is_text(target.column.type) && std::isnan(number)) return {};
  if (is_integer(target.column.type) && std::isfinite(number) && number != std::trunc(number))
    refuse_fraction(number, target);
  return Value::float64(number);
}

/// Keeps every digit of a `decimal.Decimal` in a text or integer column.
Value read_decimal(PyObject* decimal, double nearest, const Target& target) {
  // Written out, a number beyond these bounds could take any amount of memory.
  const bool is_moderate = std::abs(nearest) > 1e-300 && std::abs(nearest) < 1e300;
  if (is_text(target.column.type) && !std::isnan(nearest)) {
    Object text(is_moderate ? PyObject_Format(decimal, to_python("f").get()) : PyObject_Str(decimal));
    return Value::string(from_python<std::string>(text.get()));
  }
  if (!is_integer(target.column.type) || !is_moderate) return read_float(nearest, target);
  Object whole(PyNumber_Long(decimal));
  if (!checked(PyObject_RichCompareBool(whole.get(), decimal, Py_EQ))) refuse_fraction(nearest, target);
  return read_integer(whole.get(), target);
}

bool all_finite(std::string_view floats) {
  bool finite = true;
  for (size_t at = 0; at < floats.size(); at += sizeof(float)) finite &= std::isfinite(load<float>(&floats[at]));
  return finite;
}

/// Returns the bytes of an array whose elements have this `struct` format, without calling any of its methods.
std::optional<std::string> buffer_of(PyObject* array, std::string_view format) {
  Py_buffer view;
  if (PyObject_GetBuffer(array, &view, PyBUF_RECORDS_RO) != 0) {
    clear_conversion_error();
    return {};
  }
  std::unique_ptr<Py_buffer, decltype(&PyBuffer_Release)> held(&view, PyBuffer_Release);
  if (std::string_view(view.format) != format) return {};
  std::string bytes(view.len, '\0');
  checked(PyBuffer_ToContiguous(bytes.data(), &view, view.len, 'C'));
  return bytes;
}

std::string converted_to_float32(PyObject* array, const Target& target) {
  try {
    // numpy would make floats of texts, times and complex numbers as well.
    Object kind(PyObject_GetAttrString(Object(PyObject_GetAttrString(array, "dtype")).get(), "kind"));
    if (from_python<std::string_view>(kind.get()).find_first_of("biufO") == 0) {
      Object flat(PyObject_CallMethod(array, "flatten", nullptr));
      Object floats(PyObject_CallMethod(flat.get(), "astype", "s", "float32"));
      std::string bytes = from_python<Bytes>(Object(PyObject_CallMethod(floats.get(), "tobytes", nullptr)).get()).bytes;
      if (bytes.size() % sizeof(float) == 0) return bytes;
    }
  } catch (const PendingException&) {
    clear_conversion_error();
  }
  refuse_type("a numpy array of anything but numbers", target);
}

bool is_numpy_array(PyObject* object) {
  return type_name(object).ends_with("ndarray") || type_name(object) == "memmap";
}

/// Returns the one value of an array without dimensions, or no object.
Object scalar_in(PyObject* array) {
  if (PyObject_Length(array) >= 0) return {};
  clear_conversion_error();
  Object scalar(PyObject_GetItem(array, Object(PyTuple_New(0)).get()));
  return is_numpy_array(scalar.get()) ? Object() : scalar;
}

bool takes_bytes(const Target& target) {
  return target.column.type == ColumnType::binary || target.column.type == ColumnType::blob;
}

Value read_numpy_array(PyObject* array, const Target& target) {
  if (auto bytes = takes_bytes(target) ? buffer_of(array, "B") : std::nullopt) return Value::binary(*std::move(bytes));
  std::optional<std::string> floats = buffer_of(array, "f");
  if (!floats) floats = converted_to_float32(array, target);
  if (floats->empty() || !all_finite(*floats)) refuse_vector("non-empty finite vectors", target);
  return Value::fixed_list(*std::move(floats));
}

std::optional<std::string> small_ints_as_bytes(PyObject* items) {
  if (PyObject* bytes = PyBytes_FromObject(items)) return from_python<Bytes>(Object(bytes).get()).bytes;
  clear_conversion_error();
  return {};
}

Value read_sequence(PyObject* sequence, const Target& target) {
  Object items = items_of(sequence);
  if (takes_bytes(target)) {
    if (auto bytes = small_ints_as_bytes(items.get())) return Value::binary(*std::move(bytes));
  }
  ByteWriter floats;
  for (Py_ssize_t i = 0; i < PyTuple_GET_SIZE(items.get()); ++i) {
    PyObject* item = PyTuple_GET_ITEM(items.get(), i);
    std::optional<double> number = as_float(item);
    if (!number && target.given == Given::as_columns && item != Py_None) {
      throw Unstorable{PyExc_ValueError, "Vector column '", target.column.name, "' contains a non-numeric value"};
    }
    if (!number) refuse_type(concat("a ", type_name(sequence), " with ", type_name(item), " in it"), target);
    floats.write<float>(static_cast<float>(*number));
  }
  if (floats.size() == 0) refuse_vector("non-empty vectors", target);
  if (!all_finite(floats.view())) refuse_vector("only finite values", target);
  return Value::fixed_list(floats.finish());
}

/// May run Python code.
Value classify(PyObject* object, const Target& target) {
  if (object == Py_None) return {};
  if (PyBool_Check(object)) return Value::boolean(object == Py_True);
  if (PyLong_Check(object)) return read_integer(object, target);
  if (PyUnicode_Check(object)) return Value::string(from_python<std::string>(object));
  if (PyFloat_Check(object)) return read_float(PyFloat_AS_DOUBLE(object), target);
  if (PyList_Check(object) || PyTuple_Check(object)) return read_sequence(object, target);
  if (PyBytes_Check(object) || PyByteArray_Check(object) || PyMemoryView_Check(object)) {
    return Value::binary(from_python<Bytes>(object).bytes);
  }
  if (is_bool(object)) return Value::boolean(from_python<bool>(object));
  if (is_numpy_array(object)) {
    Object scalar = scalar_in(object);
    return scalar ? classify(scalar.get(), target) : read_numpy_array(object, target);
  }
  if (Object integer = as_index(object)) return read_integer(integer.get(), target);
  if (auto number = as_float(object))
    return type_name(object) == "decimal.Decimal" ? read_decimal(object, *number, target) : read_float(*number, target);
  refuse_type(type_name(object), target);
}

// One column

using Cells = std::span<PyObject* const>;

/// Returns a cell, and prefetches a later one: the objects of a list lie anywhere in memory.
PyObject* cell_at(Cells cells, size_t row) {
  constexpr size_t kRowsAhead = 32;
  if (row + kRowsAhead < cells.size()) __builtin_prefetch(cells[row + kRowsAhead]);
  return cells[row];
}

/// Reads ASCII text in place, without a call into the interpreter.
std::string_view text_of(PyObject* text) {
  if (!PyUnicode_IS_COMPACT_ASCII(text)) return from_python<std::string_view>(text);
  return {static_cast<const char*>(PyUnicode_DATA(text)), static_cast<size_t>(PyUnicode_GET_LENGTH(text))};
}

/// Calls `write` for every cell that isn't None, and returns null as soon as it rejects one.
template <class Writer, class Write>
ArrayPtr write_cells(Cells cells, Writer writer, Write write) {
  for (size_t row = 0; row < cells.size(); ++row) {
    PyObject* cell = cell_at(cells, row);
    if (cell == Py_None) {
      writer.set_null(row);
    } else if (!write(writer, row, cell)) {
      return nullptr;
    }
  }
  return writer.finish();
}

/// Reads cells that all have one of the built-in types, or returns null. It runs no Python code.
ArrayPtr read_uniform_cells(Cells cells, ColumnType type) {
  auto first = std::ranges::find_if(cells, [](PyObject* cell) { return cell != Py_None; });
  if (first == cells.end()) return nullptr;
  if (PyLong_CheckExact(*first)) {
    return write_cells(cells, FixedWriter<int64_t>(arrow::int64(), cells.size()),
                       [](auto& out, size_t row, auto* cell) {
                         int overflow = 1;
                         if (PyLong_CheckExact(cell)) out[row] = PyLong_AsLongLongAndOverflow(cell, &overflow);
                         return !overflow;
                       });
  }
  if (PyFloat_CheckExact(*first)) {
    if (is_integer(type) || is_text(type)) return nullptr;  // `read_float` has a word to say.
    return write_cells(cells, FixedWriter<double>(arrow::float64(), cells.size()),
                       [](auto& out, size_t row, auto* cell) {
                         if (PyFloat_CheckExact(cell)) out[row] = PyFloat_AS_DOUBLE(cell);
                         return PyFloat_CheckExact(cell);
                       });
  }
  if (PyBool_Check(*first)) {
    return write_cells(cells, BoolWriter(cells.size()), [](auto& out, size_t row, auto* cell) {
      out.set(row, cell == Py_True);
      return PyBool_Check(cell);
    });
  }
  constexpr size_t kUsualTextBytes = 16;
  TextWriter texts(cells.size(), cells.size() * kUsualTextBytes);
  for (size_t row = 0; row < cells.size(); ++row) {
    PyObject* cell = cell_at(cells, row);
    if (cell == Py_None) {
      texts.add_null();
    } else if (PyUnicode_CheckExact(cell)) {
      texts.add(text_of(cell));
    } else {
      return nullptr;
    }
  }
  return texts.finish();
}

/// Returns the type of a new column: that of its first value, but floats if there is one among integers.
ColumnType type_for(std::span<const Value> values) {
  auto first = std::ranges::find_if_not(values, &Value::is_null);
  switch (first == values.end() ? ValueKind::string : first->kind()) {
    case ValueKind::boolean:
      return ColumnType::boolean;
    case ValueKind::int64:
    case ValueKind::float64:
      return std::ranges::any_of(values, &Value::is_float) ? ColumnType::float64 : ColumnType::int64;
    case ValueKind::binary:
      return ColumnType::binary;
    case ValueKind::fixed_list:
      return ColumnType::float32_vector;
    case ValueKind::null:
    case ValueKind::int8:
    case ValueKind::int16:
    case ValueKind::int32:
    case ValueKind::uint8:
    case ValueKind::uint16:
    case ValueKind::uint32:
    case ValueKind::uint64:
    case ValueKind::float32:
    case ValueKind::string:
    case ValueKind::blob:
    case ValueKind::json:
    case ValueKind::timestamp:
    case ValueKind::date:
    case ValueKind::array:
      return ColumnType::string;
  }
  unreachable();
}

void check_dimensions(std::span<const Value> values, const Column& column) {
  size_t expected = 0;
  for (size_t row = 0; row < values.size(); ++row) {
    if (values[row].kind() != ValueKind::fixed_list) continue;
    size_t dimension = values[row].as_bytes().size() / sizeof(float);
    if (!expected) expected = dimension;
    if (dimension != expected) {
      throw Unstorable{PyExc_ValueError,  concat("Vector column '", column.name, "' row ", row),
                       " has dimension ", dimension,
                       ", expected ",     expected};
    }
  }
}

Column find_column(std::string_view name, const TableSchema& schema) {
  std::optional<size_t> position = schema.column_index_by_name(name);
  return position ? schema.columns[*position] : Column{std::string(name)};
}

bool is_nan(const Value& value) { return value.is_float() && std::isnan(value.as_double()); }

ArrayPtr read_cells(Cells cells, Column column, Given given) {
  if (ArrayPtr uniform = read_uniform_cells(cells, column.type)) {
    return column.type == ColumnType::null ? uniform : raising_unstorable([&] { return coerce(uniform, column); });
  }
  // From here on Python code may run, and change the list that holds the cells.
  std::vector<Object> held;
  held.reserve(cells.size());
  for (PyObject* cell : cells) held.push_back(Object::borrow(cell));
  std::vector<Value> values;
  values.reserve(held.size());
  for (const Object& cell : held) {
    const Value& value = values.emplace_back(classify(cell.get(), {column, given}));
    // Later cells are read for the type that the first has given, unless numbers leave it open.
    if (column.type != ColumnType::null || value.is_null() || value.is_number()) continue;
    if (value.is_string()) std::ranges::replace_if(values, is_nan, Value());
    column.type = type_for(values);
  }
  if (column.type == ColumnType::null) column.type = type_for(values);
  if (given == Given::as_columns && is_vector(column.type)) check_dimensions(values, column);
  return raising_unstorable([&] { return coerce(values, column); });
}

class BatchMaker {
 public:
  void add(const std::string& name, ArrayPtr values) {
    fields_.push_back(arrow::field(name, values->type()));
    arrays_.push_back(std::move(values));
  }
  BatchPtr finish(int64_t rows) {
    return arrow::RecordBatch::Make(arrow::schema(std::move(fields_)), rows, std::move(arrays_));
  }

 private:
  arrow::FieldVector fields_;
  arrow::ArrayVector arrays_;
};

// Rows

/// The values that the rows have under one key, with null where a row lacks the key.
struct KeyedCells {
  KeyedCells(Object key, size_t rows) : key(std::move(key)), cells(rows) {}
  KeyedCells(const KeyedCells&) = delete;
  ~KeyedCells() {
    for (PyObject* cell : cells) Py_XDECREF(cell);
  }

  Object key;
  std::vector<PyObject*> cells;
};

/// Turns rows into columns. It runs no Python code.
class Transposer {
 public:
  explicit Transposer(Cells dicts) : rows_(dicts.size()) {
    for (size_t row = 0; row < rows_; ++row) {
      if (!PyDict_Check(dicts[row])) wrong_type("a dict for each row", dicts[row]);
      PyObject *key, *value;
      size_t place = 0;
      for (Py_ssize_t position = 0; PyDict_Next(dicts[row], &position, &key, &value); ++place) {
        // Rows mostly have the very same key objects in the same order.
        if (place >= columns.size() || columns[place].key.get() != key) place = place_of(key);
        if (!columns[place].cells[row]) columns[place].cells[row] = Py_NewRef(value);
      }
    }
  }

  std::deque<KeyedCells> columns;

 private:
  size_t place_of(PyObject* key) {
    auto [found, is_new] = places_.try_emplace(column_name_of(key), columns.size());
    if (is_new) columns.emplace_back(Object::borrow(key), rows_);
    return found->second;
  }

  size_t rows_;
  std::unordered_map<std::string_view, size_t> places_;
};

void fill_gaps(std::vector<PyObject*>& cells, const Column& column) {
  if (std::ranges::find(cells, nullptr) == cells.end()) return;
  Object filling = value_to_py(default_value_of(column, CallContext().now));
  for (PyObject*& cell : cells) {
    if (!cell) cell = Py_NewRef(filling.get());
  }
}

Cells cells_of(PyObject* list_or_tuple) {
  return {PySequence_Fast_ITEMS(list_or_tuple), static_cast<size_t>(PySequence_Fast_GET_SIZE(list_or_tuple))};
}

}  // namespace

Number Convert<Number>::from(PyObject* object) {
  Object index = as_index(object);
  if (!index) return {Value::float64(from_python<double>(object))};
  if (std::optional<int64_t> integer = as_int64(index.get())) return {Value::int64(*integer)};
  // The nearest double to an integer just below the range is the lowest integer inside it.
  double number = from_python<double>(object);
  return {Value::float64(number == -0x1p63 ? std::nextafter(number, -INFINITY) : number)};
}

std::string_view column_name_of(PyObject* key) {
  if (!PyUnicode_Check(key)) wrong_type("str as the name of a column", key);
  return from_python<std::string_view>(key);
}

Value read_cell(PyObject* object, const Column& column) {
  Value value = classify(object, {column, Given::as_rows});
  return raising_unstorable([&] { return coerce(value, column); });
}

Object with_bytes_for_new_columns(PyObject* row, const TableSchema& schema) {
  Object copy(PyDict_Copy(row)), items(PyDict_Items(row));
  for (PyObject* item : cells_of(items.get())) {
    PyObject *key = PyTuple_GET_ITEM(item, 0), *cell = PyTuple_GET_ITEM(item, 1);
    if (schema.column_index_by_name(column_name_of(key))) continue;
    std::optional<std::string> bytes;
    if (PyList_Check(cell) || PyTuple_Check(cell)) bytes = small_ints_as_bytes(cell);
    if (is_numpy_array(cell) && !scalar_in(cell)) bytes = buffer_of(cell, "B");
    if (bytes) checked(PyDict_SetItem(copy.get(), key, to_python(Bytes{*bytes}).get()));
  }
  return copy;
}

BatchPtr py_rows_to_batch(PyObject* dicts, const TableSchema& schema) {
  Cells rows = cells_of(dicts);
  Transposer transposed(rows);
  BatchMaker batch;
  for (auto& [key, cells] : transposed.columns) {
    Column column = find_column(column_name_of(key.get()), schema);
    if (column.name == kIdColumnName) continue;
    fill_gaps(cells, column);
    batch.add(column.name, read_cells(cells, column, Given::as_rows));
  }
  return batch.finish(rows.size());
}

int64_t count_py_column_rows(PyObject* lists) {
  std::vector<std::pair<std::string_view, int64_t>> lengths;
  PyObject *key, *list;
  for (Py_ssize_t position = 0; PyDict_Next(lists, &position, &key, &list);) {
    std::string_view name = column_name_of(key);
    if (name == kIdColumnName) continue;
    if (!PyList_Check(list)) throw Exception{PyExc_ValueError, "Column '", name, "' must be a list"};
    lengths.emplace_back(name, PyList_GET_SIZE(list));
  }
  for (auto [name, length] : lengths) {
    if (length == lengths[0].second) continue;
    throw Exception{PyExc_ValueError, concat("All columns must have the same length: '", name, "' has ", length),
                    " rows, expected ", lengths[0].second};
  }
  return lengths.empty() ? 0 : lengths[0].second;
}

BatchPtr py_columns_to_batch(PyObject* lists, const TableSchema& schema) {
  Object held(PyDict_Copy(lists));
  int64_t rows = count_py_column_rows(held.get());
  BatchMaker batch;
  PyObject *key, *list;
  for (Py_ssize_t position = 0; PyDict_Next(held.get(), &position, &key, &list);) {
    Column column = find_column(column_name_of(key), schema);
    if (column.name == kIdColumnName) continue;
    if (PyList_GET_SIZE(list) != rows) {
      throw Exception{PyExc_ValueError, "Column '", column.name, "' changed its length while it was being stored"};
    }
    batch.add(column.name, read_cells(cells_of(list), column, Given::as_columns));
  }
  return batch.finish(rows);
}

}  // namespace quorvane::python
