// RAII wrappers for Python objects, exceptions and the interpreter lock.
// Everything here needs the interpreter lock, unless it says otherwise.
#pragma once

#define PY_SSIZE_T_CLEAN
#include <Python.h>

#include <string>
#include <utility>

#include "base/error.h"
#include "base/fork.h"

namespace quorvane::python {

/// Thrown after a call of the C API has failed and set its exception. It unwinds to `enter`.
struct PendingException {};

/// A Python exception that `enter` will raise. It may be thrown without the interpreter lock.
struct Exception {
  template <class... Pieces>
  explicit Exception(PyObject* type, const Pieces&... pieces) : type(type), text(concat(pieces...)) {}

  PyObject* type;
  std::string text;
};

/// Throws if a call of Python's has reported a failure by a negative number.
template <class Number>
Number checked(Number result) {
  if (result < 0) throw PendingException{};
  return result;
}

/// Owns one reference.
class Object {
 public:
  Object() = default;
  /// Takes over the new reference that a call of Python's returned; throws if that call failed.
  explicit Object(PyObject* result) : object_(result) {
    if (!result) throw PendingException{};
  }
  static Object borrow(PyObject* object) { return Object(Py_XNewRef(object)); }
  static Object none() { return borrow(Py_None); }

  Object(const Object& other) : object_(Py_XNewRef(other.object_)) {}
  Object(Object&& other) noexcept : object_(other.release()) {}
  Object& operator=(Object other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }
  ~Object() { Py_XDECREF(object_); }

  PyObject* get() const { return object_; }
  PyObject* release() { return std::exchange(object_, nullptr); }
  explicit operator bool() const { return object_; }

 private:
  PyObject* object_ = nullptr;
};

/// Runs `body`; an Error that it throws reaches Python as an exception of the class `type`.
/// It doesn't need the interpreter lock.
template <class Body>
decltype(auto) raising(PyObject* type, Body&& body) {
  try {
    return body();
  } catch (const Error& error) {
    throw Exception{type, error.what()};
  }
}

/// Releases the interpreter lock for as long as it lives.
class ReleasedGil {
 public:
  ReleasedGil() : thread_(PyEval_SaveThread()) {}
  ReleasedGil(const ReleasedGil&) = delete;
  ~ReleasedGil();

 private:
  PyThreadState* thread_;
};

/// Runs `body` in the engine, where it must not touch Python objects, while other Python threads go on.
template <class Body>
decltype(auto) without_gil(Body&& body) {
  ReleasedGil released;
  EngineGuard guard;
  return body();
}

/// Sets the Python exception for the C++ exception being handled. An Error that nobody has given a
/// class becomes a RuntimeError.
void raise_current_exception();

/// The trampoline of every call from Python: returns the new reference that `body` made, or null with an exception set.
template <class Body>
PyObject* enter(Body&& body) {
  try {
    return body().release();
  } catch (...) {
    raise_current_exception();
    return nullptr;
  }
}

}  // namespace quorvane::python
