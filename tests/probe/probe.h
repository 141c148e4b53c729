// `vrel_probe`: a module for tests, benchmarks and the curious that reaches what `_core` does not expose.
// It is never shipped. It holds an engine of its own, so beside `_core` it acts as another process.
//
// Each file of this folder adds its functions and classes (python/methods.h says how they are called):
//
//   const Functions kFunctions{function<parse>("parse(text)")};
//   const Class<Thing> kThing{function<open>("Thing(path)"), {method<size>("size()")}};
//   const Methods<Thing> kMore{method<grow>("grow(by=1)")};   // From another file.
//
// An Error becomes a RuntimeError, unless `raising` gives it another class.
#pragma once

#include <algorithm>
#include <functional>

#include "base/arrow.h"
#include "python/methods.h"

namespace quorvane::python {

/// Returns the steps that fill the module when it is imported.
std::vector<std::function<void(PyObject* module)>>& probe_steps();

struct Functions {
  Functions(std::initializer_list<Callable> functions) {
    probe_steps().push_back([all = std::vector(functions)](PyObject* module) { add_functions(module, all); });
  }
};

template <class T>
struct Methods {
  Methods(std::initializer_list<Callable> methods) { all().insert(all().end(), methods); }

  static std::vector<Callable>& all() {
    static std::vector<Callable> methods;
    return methods;
  }
};

template <class T>
struct Class : Methods<T> {
  Class(Callable constructor, std::initializer_list<Callable> methods) : Methods<T>(methods) {
    probe_steps().push_back([constructor](PyObject* module) { add_class<T>(module, constructor, Methods<T>::all()); });
  }
};

/// Returns the value of an enumeration that has the place of `name` among the `names`.
template <class Enum>
Enum by_name(std::string_view name, std::initializer_list<std::string_view> names) {
  auto found = std::ranges::find(names, name);
  if (found == names.end()) throw Exception{PyExc_ValueError, "expected one of ", join(names, ", "), ", got ", name};
  return static_cast<Enum>(found - names.begin());
}

/// Returns the position of the entry with this name.
template <class Enum, class Entries, class Name = std::identity>
Enum by_name(std::string_view name, const Entries& entries, Name name_of = {}) {
  auto found = std::ranges::find(entries, name, name_of);
  if (found == entries.end()) throw Exception{PyExc_ValueError, "unknown name: ", name};
  return static_cast<Enum>(found - entries.begin());
}

/// Takes a pyarrow.Table or RecordBatch as one batch, and gives a pyarrow.RecordBatch.
template <>
struct Convert<BatchPtr> {
  static BatchPtr from(PyObject*);
  static Object to(const BatchPtr&);
};

/// Takes and gives a pyarrow.Array.
template <>
struct Convert<ArrayPtr> {
  static ArrayPtr from(PyObject*);
  static Object to(const ArrayPtr&);
};

/// Takes a pyarrow.Table or RecordBatch as the batches that it consists of, without a copy.
struct Batches {
  ArrowSchemaPtr schema;
  std::vector<BatchPtr> batches;
};

template <>
struct Convert<Batches> {
  static Batches from(PyObject*);
};

}  // namespace quorvane::python
