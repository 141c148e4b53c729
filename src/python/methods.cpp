#include "python/methods.h"

#include <algorithm>
#include <array>
#include <deque>
#include <map>

namespace quorvane::python {
namespace {

using FastCall = PyObject* (*)(PyObject* self, PyObject* const* arguments, Py_ssize_t positional, PyObject* keywords);

constexpr size_t kMaxCallables = 256;
constexpr size_t kMaxParameters = 16;

struct Entry {
  Signature signature;
  decltype(Callable::body) body;
  FastCall trampoline;
};

/// The method tables and names that Python keeps pointers into. They live as long as the process.
struct Definitions {
  std::deque<Entry> entries;
  std::deque<std::vector<PyMethodDef>> tables;
  std::deque<std::string> type_names;
  std::map<PyTypeObject*, FastCall> constructors;
};

Definitions& definitions() {
  static Definitions& all = *new Definitions;
  return all;
}

[[gnu::noinline]] PyObject* call_entry(PyObject* self, PyObject* const* arguments, Py_ssize_t positional,
                                       PyObject* keywords, size_t number) {
  return enter([&] {
    const Entry& entry = definitions().entries[number];
    PyObject* matched[kMaxParameters] = {};
    entry.signature.match(arguments, positional, keywords, matched);
    return entry.body(entry.signature, self, {matched, entry.signature.size()});
  });
}

/// Python doesn't tell a C function under which name it was called, so each entry gets its own trampoline.
constexpr auto kTrampolines = []<size_t... Number>(std::index_sequence<Number...>) {
  return std::array<FastCall, kMaxCallables>{
      [](PyObject* self, PyObject* const* arguments, Py_ssize_t positional, PyObject* keywords) {
        return call_entry(self, arguments, positional, keywords, Number);
      }...};
}
(std::make_index_sequence<kMaxCallables>{});

const Entry& define(const Callable& callable, bool has_self) {
  auto& entries = definitions().entries;
  entries.push_back(
      {Signature(callable.signature, has_self, callable.doc), callable.body, kTrampolines.at(entries.size())});
  return entries.back();
}

PyMethodDef* define_table(std::span<const Callable> callables, bool has_self) {
  auto& table = definitions().tables.emplace_back();
  for (const Callable& callable : callables) {
    const auto& [signature, body, trampoline] = define(callable, has_self);
    auto call = reinterpret_cast<PyCFunction>(reinterpret_cast<void (*)()>(trampoline));
    table.push_back({signature.name().c_str(), call, METH_FASTCALL | METH_KEYWORDS, signature.doc().c_str()});
  }
  table.push_back({});
  return table.data();
}

/// Adapts `tp_new` to the vectorcall convention that methods use.
PyObject* construct(PyTypeObject* type, PyObject* positional, PyObject* named) {
  return enter([&] {
    Object arguments(PySequence_List(positional));
    Object keywords;
    if (named) {
      keywords = Object(PySequence_Tuple(named));
      arguments = Object(PySequence_Concat(arguments.get(), Object(PyDict_Values(named)).get()));
    }
    return Object(definitions().constructors.at(type)(nullptr, PySequence_Fast_ITEMS(arguments.get()),
                                                      PyTuple_GET_SIZE(positional), keywords.get()));
  });
}

Object evaluate_literal(std::string_view literal) {
  Object names = Dict();
  return Object(PyRun_String(std::string(literal).c_str(), Py_eval_input, names.get(), names.get()));
}

}  // namespace

Signature::Signature(std::string_view text, bool has_self, std::string_view doc)
    : name_(text.substr(0, text.find('('))) {
  std::string_view list = text.substr(name_.size() + 1, text.size() - name_.size() - 2);
  doc_ = concat(name_, '(', has_self ? "$self" : "", has_self && !list.empty() ? ", " : "", list, ")\n--\n\n", doc);
  while (!list.empty()) {
    std::string_view item = list.substr(0, list.find(','));
    list.remove_prefix(std::min(item.size() + 1, list.size()));
    size_t equals = item.find('=');
    parameters_.push_back({std::string(trim(item.substr(0, equals))),
                           equals == item.npos ? Object() : evaluate_literal(item.substr(equals + 1))});
  }
  if (size() > kMaxParameters) throw std::logic_error(concat(text, " has too many parameters"));
}

void Signature::match(PyObject* const* arguments, size_t positional, PyObject* keywords, PyObject** matched) const {
  if (positional > parameters_.size()) {
    throw Exception{PyExc_TypeError, name_, "() takes at most ", parameters_.size(), " arguments, got ", positional};
  }
  std::copy_n(arguments, positional, matched);
  for (Py_ssize_t i = 0; keywords && i < PyTuple_GET_SIZE(keywords); ++i) {
    auto keyword = from_python<std::string_view>(PyTuple_GET_ITEM(keywords, i));
    size_t place = std::ranges::find(parameters_, keyword, &Parameter::name) - parameters_.begin();
    if (place == parameters_.size()) {
      throw Exception{PyExc_TypeError, name_, "() got an unexpected keyword argument '", keyword, "'"};
    }
    if (matched[place]) throw Exception{PyExc_TypeError, name_, "() got multiple values for argument '", keyword, "'"};
    matched[place] = arguments[positional + i];
  }
  for (size_t i = positional; i < parameters_.size(); ++i) {
    if (!matched[i]) matched[i] = parameters_[i].fallback.get();
    if (!matched[i]) throw Exception{PyExc_TypeError, name_, "() is missing the argument '", parameters_[i].name, "'"};
  }
}

void Signature::blame(size_t parameter) const {
  raise_current_exception();
  PyObject* type = PyErr_Occurred();
  if (type != PyExc_TypeError && type != PyExc_OverflowError) throw PendingException{};
  PyObject *value, *traceback;
  PyErr_Fetch(&type, &value, &traceback);
  Py_DECREF(type);
  Py_XDECREF(traceback);
  Object reason(PyObject_Str(value ? Object(value).get() : Py_None));
  throw Exception{type, concat(name_, "() argument '", parameters_[parameter].name, "': "),
                  from_python<std::string_view>(reason.get())};
}

void add_functions(PyObject* module, std::span<const Callable> functions) {
  checked(PyModule_AddFunctions(module, define_table(functions, false)));
}

PyTypeObject* add_type(PyObject* module, const Callable& constructor, std::span<const Callable> methods,
                       destructor destroy) {
  std::string name(constructor.signature, 0, constructor.signature.find('('));
  const Entry* entry = constructor.body ? &define(constructor, false) : nullptr;
  std::string doc = entry ? entry->signature.doc() : constructor.doc;
  PyType_Slot slots[] = {{Py_tp_doc, doc.data()},
                         {Py_tp_methods, define_table(methods, true)},
                         {Py_tp_dealloc, reinterpret_cast<void*>(destroy)},
                         {entry ? Py_tp_new : 0, reinterpret_cast<void*>(construct)},
                         {}};
  unsigned flags = entry ? Py_TPFLAGS_DEFAULT : Py_TPFLAGS_DISALLOW_INSTANTIATION;
  const std::string& full_name = definitions().type_names.emplace_back(concat(PyModule_GetName(module), '.', name));
  PyType_Spec spec{full_name.c_str(), sizeof(Instance<void>), 0, flags, slots};
  Object type(PyType_FromSpec(&spec));
  checked(PyModule_AddObjectRef(module, name.c_str(), type.get()));
  if (entry) definitions().constructors[reinterpret_cast<PyTypeObject*>(type.get())] = entry->trampoline;
  return reinterpret_cast<PyTypeObject*>(type.release());
}

PyObject* create_module(PyModuleDef& definition, void (*fill)(PyObject* module)) {
  return enter([&] {
    if (PyInterpreterState_Get() != PyInterpreterState_Main()) {
      throw Exception{PyExc_ImportError, definition.m_name, " can be imported only in the main interpreter"};
    }
    static PyObject* created = nullptr;
    if (!created) {
      Object module(PyModule_Create(&definition));
      fill(module.get());
      created = module.release();
    }
    return Object::borrow(created);
  });
}

}  // namespace quorvane::python
