// Conversion of arguments from Python and of results to it. Each supported type specialises `Convert`.
#pragma once

#include <concepts>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "python/object.h"

namespace quorvane::python {

template <class T>
struct Convert;

/// Throws a TypeError for an object of the wrong type. A view in the result borrows from the object.
template <class T>
T from_python(PyObject* object) {
  return Convert<T>::from(object);
}

template <class T>
Object to_python(T&& value) {
  return Convert<std::decay_t<T>>::to(std::forward<T>(value));
}

[[noreturn]] void wrong_type(std::string_view expected, PyObject* given);

/// Tells whether the object is a bool, of Python's or of numpy's.
bool is_bool(PyObject*);

/// Returns the items of any sequence but a str as a tuple, which no Python code can change.
Object items_of(PyObject* sequence);

/// Builds a dict, in the order of the calls.
class Dict {
 public:
  template <class Key, class T>
  Dict& set(Key&& key, T&& value) {
    checked(PyDict_SetItem(dict_.get(), to_python(key).get(), to_python(std::forward<T>(value)).get()));
    return *this;
  }
  operator Object() const { return dict_; }

 private:
  Object dict_{PyDict_New()};
};

/// Stands for a `bytes` object, where std::string stands for a `str`.
struct Bytes {
  std::string bytes;
};

/// Borrows an argument that must be of a built-in type or derived from it.
template <PyTypeObject* type>
struct OfType {
  PyObject* object;
};

using DictArgument = OfType<&PyDict_Type>;
using ListArgument = OfType<&PyList_Type>;

template <PyTypeObject* type>
struct Convert<OfType<type>> {
  static OfType<type> from(PyObject* object) {
    if (!PyObject_TypeCheck(object, type)) wrong_type(type->tp_name, object);
    return {object};
  }
};

template <>
struct Convert<PyObject*> {
  static PyObject* from(PyObject* object) { return object; }
  static Object to(PyObject* object) { return Object::borrow(object); }
};

template <>
struct Convert<Object> {
  static Object from(PyObject* object) { return Object::borrow(object); }
  static Object to(Object object) { return object; }
};

template <>
struct Convert<Dict> {
  static Object to(const Dict& dict) { return dict; }
};

template <>
struct Convert<bool> {
  static bool from(PyObject*);
  static Object to(bool value) { return Object(PyBool_FromLong(value)); }
};

int64_t signed_from_python(PyObject*);
uint64_t unsigned_from_python(PyObject*);

template <std::integral T>
struct Convert<T> {
  static T from(PyObject* object) {
    auto number = [&] {
      if constexpr (std::is_signed_v<T>)
        return signed_from_python(object);
      else
        return unsigned_from_python(object);
    }();
    if (!std::in_range<T>(number)) throw Exception{PyExc_OverflowError, number, " is out of range"};
    return static_cast<T>(number);
  }
  static Object to(T number) {
    return Object(std::is_signed_v<T> ? PyLong_FromLongLong(number) : PyLong_FromUnsignedLongLong(number));
  }
};

template <std::floating_point T>
struct Convert<T> {
  static T from(PyObject* object) {
    double number = PyFloat_AsDouble(object);
    if (number == -1 && PyErr_Occurred()) throw PendingException{};
    return static_cast<T>(number);
  }
  static Object to(T number) { return Object(PyFloat_FromDouble(number)); }
};

template <>
struct Convert<std::string_view> {
  static std::string_view from(PyObject*);
  static Object to(std::string_view text) { return Object(PyUnicode_FromStringAndSize(text.data(), text.size())); }
};

template <>
struct Convert<std::string> : Convert<std::string_view> {
  static std::string from(PyObject* object) { return std::string(from_python<std::string_view>(object)); }
};

template <>
struct Convert<const char*> : Convert<std::string_view> {};

template <>
struct Convert<Bytes> {
  static Bytes from(PyObject*);
  static Object to(const Bytes& value) {
    return Object(PyBytes_FromStringAndSize(value.bytes.data(), value.bytes.size()));
  }
};

/// Takes a str or anything with `__fspath__`.
template <>
struct Convert<std::filesystem::path> {
  static std::filesystem::path from(PyObject*);
  static Object to(const std::filesystem::path& path) { return Object(PyUnicode_DecodeFSDefault(path.c_str())); }
};

template <class T>
struct Convert<std::optional<T>> {
  static std::optional<T> from(PyObject* object) {
    if (object == Py_None) return {};
    return from_python<T>(object);
  }
  static Object to(const std::optional<T>& value) { return value ? to_python(*value) : Object::none(); }
};

template <class T>
struct Convert<std::vector<T>> {
  static std::vector<T> from(PyObject* object) {
    static_assert(!std::is_pointer_v<T> && !std::is_same_v<T, std::string_view>, "items may not be borrowed");
    Object items = items_of(object);
    std::vector<T> values;
    values.reserve(PyTuple_GET_SIZE(items.get()));
    for (Py_ssize_t i = 0; i < PyTuple_GET_SIZE(items.get()); ++i) {
      values.push_back(from_python<T>(PyTuple_GET_ITEM(items.get(), i)));
    }
    return values;
  }
  static Object to(const std::vector<T>& values) {
    Object list(PyList_New(values.size()));
    for (size_t i = 0; i < values.size(); ++i) PyList_SET_ITEM(list.get(), i, to_python(values[i]).release());
    return list;
  }
};

template <class... T>
struct Convert<std::tuple<T...>> {
  static Object to(const std::tuple<T...>& values) {
    return std::apply([](const T&... value) { return Object(PyTuple_Pack(sizeof...(T), to_python(value).get()...)); },
                      values);
  }
};

template <class First, class Second>
struct Convert<std::pair<First, Second>> : Convert<std::tuple<First, Second>> {};

}  // namespace quorvane::python
