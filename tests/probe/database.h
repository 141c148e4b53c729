// The probe's `Database` object, to which other files may add methods.
#pragma once

#include "probe.h"
#include "storage/database.h"

namespace quorvane::python {

struct ProbeDatabase {
  DatabasePtr database;
  Durability durability;
};

}  // namespace quorvane::python
