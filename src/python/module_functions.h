// The functions of the module that belong to no connection.
#pragma once

#include "python/object.h"

namespace quorvane::python {

/// Adds the class `ScheduledHandle` too.
void add_scheduler_functions(PyObject* module);

void add_server_functions(PyObject* module);

}  // namespace quorvane::python
