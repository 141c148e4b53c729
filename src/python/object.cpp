#include "python/object.h"

#include <unistd.h>

#include <new>

namespace quorvane::python {
namespace {

void raise(PyObject* type, std::string_view text) {
  // A text may quote bytes from a damaged file.
  PyObject* message = PyUnicode_DecodeUTF8(text.data(), text.size(), "replace");
  if (!message) return;
  PyErr_SetObject(type, message);
  Py_DECREF(message);
}

}  // namespace

ReleasedGil::~ReleasedGil() {
  try {
    PyEval_RestoreThread(thread_);
  } catch (...) {
    // An interpreter that is shutting down ends a daemon thread by unwinding it from here. The
    // destructors above would touch Python objects without the lock, so the thread sleeps instead.
    for (;;) pause();
  }
}

void raise_current_exception() {
  try {
    throw;
  } catch (const PendingException&) {
  } catch (const Exception& exception) {
    raise(exception.type, exception.text);
  } catch (const Error& error) {
    raise(PyExc_RuntimeError, error.what());
  } catch (const std::bad_alloc&) {
    PyErr_NoMemory();
  } catch (const std::exception& unexpected) {
    raise(PyExc_SystemError, unexpected.what());
  }
}

}  // namespace quorvane::python
