// Turns C++ functions into Python functions, methods and classes.
//
//   Object retrieve(Connection&, int64_t id, std::optional<std::string> column);
//   method<retrieve>("retrieve(id, column=None)", "What help() says.")
//
// The text gives names and defaults, which `inspect.signature` shows; the C++ function gives types,
// which are converted as python/convert.h says. A wrong argument raises an exception that names it,
// and no C++ exception crosses into Python.
#pragma once

#include <functional>
#include <memory>
#include <span>

#include "python/convert.h"

namespace quorvane::python {

/// The parameters of one callable. It matches the positional and keyword arguments of a call to them.
class Signature {
 public:
  /// Reads "name(a, b=1)". Defaults are Python literals without commas.
  Signature(std::string_view text, bool has_self, std::string_view doc);

  /// Fills `matched` with one borrowed object for each parameter. `arguments` holds the positional
  /// ones, then one for each name in the tuple `keywords`, which may be null.
  void match(PyObject* const* arguments, size_t positional, PyObject* keywords, PyObject** matched) const;

  /// Rethrows the exception being handled, with the parameter's name before its text.
  [[noreturn]] void blame(size_t parameter) const;

  const std::string& name() const { return name_; }
  const std::string& doc() const { return doc_; }
  size_t size() const { return parameters_.size(); }

 private:
  struct Parameter {
    std::string name;
    Object fallback;
  };

  std::string name_;
  std::string doc_;
  std::vector<Parameter> parameters_;
};

/// The Python object that owns a C++ object.
template <class T>
struct Instance {
  PyObject ob_base;
  T* object;

  static inline PyTypeObject* type = nullptr;
};

/// Hands a C++ object over to Python; its class must have been added to a module.
template <class T>
struct Convert<std::unique_ptr<T>> {
  static Object to(std::unique_ptr<T> object) {
    Object instance(PyType_GenericAlloc(Instance<T>::type, 0));
    reinterpret_cast<Instance<T>*>(instance.get())->object = object.release();
    return instance;
  }
};

/// One entry in a table of functions or methods.
struct Callable {
  std::string signature;
  std::string doc;
  /// Gets one borrowed object for each parameter.
  std::function<Object(const Signature&, PyObject* self, std::span<PyObject*> arguments)> body;
};

template <auto F, class Self, class... Parameters>
class Binding {
 public:
  static Object call(const Signature& signature, PyObject* self, std::span<PyObject*> arguments) {
    if (arguments.size() != sizeof...(Parameters)) throw std::logic_error("the signature doesn't fit the function");
    return [&]<size_t... I>(std::index_sequence<I...>) {
      // Braces read the arguments from left to right.
      [[maybe_unused]] std::tuple<std::decay_t<Parameters>...> values{read<Parameters>(signature, arguments, I)...};
      if constexpr (std::is_void_v<Self>)
        return deliver(std::move(std::get<I>(values))...);
      else
        return deliver(*reinterpret_cast<Instance<Self>*>(self)->object, std::move(std::get<I>(values))...);
    }
    (std::index_sequence_for<Parameters...>{});
  }

 private:
  template <class Parameter>
  static std::decay_t<Parameter> read(const Signature& signature, std::span<PyObject*> arguments, size_t i) {
    try {
      return from_python<std::decay_t<Parameter>>(arguments[i]);
    } catch (...) {
      signature.blame(i);
    }
  }

  template <class... Values>
  static Object deliver(Values&&... values) {
    if constexpr (std::is_void_v<std::invoke_result_t<decltype(F), Values...>>) {
      F(std::forward<Values>(values)...);
      return Object::none();
    } else {
      return to_python(F(std::forward<Values>(values)...));
    }
  }
};

template <auto F>
Callable function(std::string signature, std::string doc = "") {
  return [&]<class Result, class... Parameters>(Result (*)(Parameters...)) {
    return Callable{signature, doc, Binding<F, void, Parameters...>::call};
  }(F);
}

/// Takes a function whose first parameter is the object.
template <auto F>
Callable method(std::string signature, std::string doc = "") {
  return [&]<class Result, class Self, class... Parameters>(Result (*)(Self&, Parameters...)) {
    return Callable{signature, doc, Binding<F, Self, Parameters...>::call};
  }(F);
}

void add_functions(PyObject* module, std::span<const Callable>);

PyTypeObject* add_type(PyObject* module, const Callable& constructor, std::span<const Callable> methods,
                       destructor destroy);

/// Describes a class that Python code cannot call: its objects come from other functions.
inline Callable no_constructor(std::string name, std::string doc = "") { return {name, doc, nullptr}; }

/// Adds a class with the name and the documentation of `constructor`: a `function` that returns a
/// std::unique_ptr<T>, or `no_constructor`. A T is destroyed without the interpreter lock, since
/// that may wait for a table; so it holds no Python objects.
template <class T>
void add_class(PyObject* module, const Callable& constructor, std::span<const Callable> methods) {
  Instance<T>::type = add_type(module, constructor, methods, [](PyObject* self) {
    PyTypeObject* type = Py_TYPE(self);
    without_gil([&] { delete reinterpret_cast<Instance<T>*>(self)->object; });
    type->tp_free(self);
    Py_DECREF(type);
  });
}

/// Creates a module and lets `fill` add to it. The engine's state belongs to the process, so
/// sub-interpreters are refused.
PyObject* create_module(PyModuleDef&, void (*fill)(PyObject* module));

}  // namespace quorvane::python
