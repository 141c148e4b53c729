// What `import _core` creates.

#include "python/connection.h"
#include "python/module_functions.h"
#include "query/executor/statements/check_conditions.h"

namespace quorvane::python {
namespace {

void fill(PyObject* module) {
  set_check_compiler(compile_check);
  std::vector<Callable> methods;
  for (auto table : {connection_methods, table_methods, sql_methods, read_methods, blob_methods, write_methods,
                     state_methods, vector_methods, fts_methods}) {
    std::ranges::move(table(), std::back_inserter(methods));
  }
  add_class<Connection>(module, connection_constructor(), methods);
  checked(PyModule_AddStringConstant(module, "__version__", QUORVANE_VERSION));
  add_scheduler_functions(module);
  add_server_functions(module);
  Py_AtExit(guard_exit);
}

}  // namespace
}  // namespace quorvane::python

PyMODINIT_FUNC PyInit__core() {
  static PyModuleDef definition{PyModuleDef_HEAD_INIT, "_core", R"(Quorvane, an analytical database inside Python.

VrelStorage is a connection. Besides what their own texts say, its methods raise TypeError for an argument of the wrong
type, ValueError if they need a current table and there is none, and OSError for a failure of the files.)"};
  return quorvane::python::create_module(definition, quorvane::python::fill);
}
