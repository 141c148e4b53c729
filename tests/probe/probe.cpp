#include "probe.h"
#include "query/executor/statements/check_conditions.h"

#include <arrow/c/abi.h>
#include <arrow/c/bridge.h>
#include <arrow/record_batch.h>

namespace quorvane::python {
namespace {

template <class T>
T* open_capsule(PyObject* capsule, const char* name) {
  void* pointer = PyCapsule_GetPointer(capsule, name);
  if (!pointer) throw PendingException{};
  return static_cast<T*>(pointer);
}

Object call_export(PyObject* object, const char* method) {
  if (!PyObject_HasAttrString(object, method)) wrong_type("Arrow data", object);
  return Object(PyObject_CallMethod(object, method, nullptr));
}

template <class Export>
Object import_in_pyarrow(const char* class_name, Export export_to) {
  Object type(PyObject_GetAttrString(Object(PyImport_ImportModule("pyarrow")).get(), class_name));
  ArrowArray array;
  ArrowSchema schema;
  check(export_to(&array, &schema));
  return Object(PyObject_CallMethod(type.get(), "_import_from_c", "nn", &array, &schema));
}

}  // namespace

std::vector<std::function<void(PyObject*)>>& probe_steps() {
  static std::vector<std::function<void(PyObject*)>> steps;
  return steps;
}

Batches Convert<Batches>::from(PyObject* object) {
  Object capsule = call_export(object, "__arrow_c_stream__");
  auto reader =
      take(arrow::ImportRecordBatchReader(open_capsule<ArrowArrayStream>(capsule.get(), "arrow_array_stream")));
  return {reader->schema(), take(reader->ToRecordBatches())};
}

BatchPtr Convert<BatchPtr>::from(PyObject* object) {
  auto [schema, batches] = from_python<Batches>(object);
  if (batches.empty()) return take(arrow::RecordBatch::MakeEmpty(schema));
  return batches.size() == 1 ? batches[0] : take(arrow::ConcatenateRecordBatches(batches));
}

Object Convert<BatchPtr>::to(const BatchPtr& batch) {
  return import_in_pyarrow("RecordBatch",
                           [&](auto* array, auto* schema) { return arrow::ExportRecordBatch(*batch, array, schema); });
}

ArrayPtr Convert<ArrayPtr>::from(PyObject* object) {
  Object capsules = call_export(object, "__arrow_c_array__");
  return take(arrow::ImportArray(open_capsule<ArrowArray>(PyTuple_GetItem(capsules.get(), 1), "arrow_array"),
                                 open_capsule<ArrowSchema>(PyTuple_GetItem(capsules.get(), 0), "arrow_schema")));
}

Object Convert<ArrayPtr>::to(const ArrayPtr& values) {
  return import_in_pyarrow("Array",
                           [&](auto* array, auto* schema) { return arrow::ExportArray(*values, array, schema); });
}

}  // namespace quorvane::python

PyMODINIT_FUNC PyInit_vrel_probe() {
  using namespace quorvane::python;
  static PyModuleDef definition{PyModuleDef_HEAD_INIT, "vrel_probe", "Reaches the inside of Quorvane."};
  return create_module(definition, [](PyObject* module) {
    quorvane::set_check_compiler(quorvane::compile_check);
    for (const auto& step : probe_steps()) step(module);
  });
}
