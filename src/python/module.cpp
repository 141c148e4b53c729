// What `import _core` creates.

#include "python/methods.h"

namespace quorvane::python {
namespace {

void fill(PyObject* module) { checked(PyModule_AddStringConstant(module, "__version__", QUORVANE_VERSION)); }

}  // namespace
}  // namespace quorvane::python

PyMODINIT_FUNC PyInit__core() {
  static PyModuleDef definition{PyModuleDef_HEAD_INIT, "_core", "Quorvane, an analytical database inside Python."};
  return quorvane::python::create_module(definition, quorvane::python::fill);
}
