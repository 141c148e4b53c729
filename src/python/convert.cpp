#include "python/convert.h"

namespace quorvane::python {

void wrong_type(std::string_view expected, PyObject* given) {
  throw Exception{PyExc_TypeError, "expected ", expected, ", got ", Py_TYPE(given)->tp_name};
}

Object items_of(PyObject* sequence) {
  if (PyUnicode_Check(sequence) || !PySequence_Check(sequence)) wrong_type("a list", sequence);
  return Object(PySequence_Tuple(sequence));
}

bool is_bool(PyObject* object) {
  std::string_view type = Py_TYPE(object)->tp_name;
  return PyBool_Check(object) || type == "numpy.bool" || type == "numpy.bool_";
}

bool Convert<bool>::from(PyObject* object) {
  if (!is_bool(object)) wrong_type("bool", object);
  return checked(PyObject_IsTrue(object));
}

int64_t signed_from_python(PyObject* object) {
  int64_t number = PyLong_AsLongLong(object);
  if (number == -1 && PyErr_Occurred()) throw PendingException{};
  return number;
}

uint64_t unsigned_from_python(PyObject* object) {
  uint64_t number = PyLong_AsUnsignedLongLong(Object(PyNumber_Index(object)).get());
  if (number == UINT64_MAX && PyErr_Occurred()) throw PendingException{};
  return number;
}

std::string_view Convert<std::string_view>::from(PyObject* object) {
  if (!PyUnicode_Check(object)) wrong_type("str", object);
  Py_ssize_t size;
  const char* text = PyUnicode_AsUTF8AndSize(object, &size);
  if (!text) throw PendingException{};
  return {text, static_cast<size_t>(size)};
}

Bytes Convert<Bytes>::from(PyObject* object) {
  if (!PyObject_CheckBuffer(object)) wrong_type("bytes", object);
  Object bytes(PyBytes_FromObject(object));
  return {std::string(PyBytes_AS_STRING(bytes.get()), PyBytes_GET_SIZE(bytes.get()))};
}

std::filesystem::path Convert<std::filesystem::path>::from(PyObject* object) {
  PyObject* bytes = nullptr;
  if (!PyUnicode_FSConverter(object, &bytes)) throw PendingException{};
  return PyBytes_AS_STRING(Object(bytes).get());
}

}  // namespace quorvane::python
