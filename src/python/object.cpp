#include "python/object.h"

#include <pthread.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <new>
#include <thread>

namespace quorvane::python {
namespace {

void raise(PyObject* type, std::string_view text) {
  // A text may quote bytes from a damaged file.
  PyObject* message = PyUnicode_DecodeUTF8(text.data(), text.size(), "replace");
  if (!message) return;
  PyErr_SetObject(type, message);
  Py_DECREF(message);
}

/// Counts the threads that have given the interpreter lock away, and don't wait for it yet.
std::atomic<int> threads_in_engine = 0;

/// Tells whether all threads have left the engine within half a second.
bool engine_comes_to_rest() {
  for (int tries = 0; threads_in_engine > 0 && tries < 2500; ++tries)
    std::this_thread::sleep_for(std::chrono::microseconds(200));
  return threads_in_engine == 0;
}

/// Keeps the static objects of the process from being destroyed under a daemon thread. Tables survive that end as
/// they do a kill.
void exit_around_busy_threads(int status, void*) {
  if (engine_comes_to_rest()) return;
  std::fflush(nullptr);
  _exit(status);
}

}  // namespace

void guard_fork_and_exit() {
  pthread_atfork([] { engine_comes_to_rest(); }, nullptr, [] { threads_in_engine = 0; });
  // What is registered last runs first.
  Py_AtExit([] { on_exit(exit_around_busy_threads, nullptr); });
}

ReleasedGil::ReleasedGil() {
  ++threads_in_engine;
  thread_ = PyEval_SaveThread();
}

ReleasedGil::~ReleasedGil() {
  --threads_in_engine;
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
