#include "base/error.h"

#include <arrow/status.h>

namespace quorvane {
namespace {

ErrorKind kind_of(const arrow::Status& status) {
  if (status.IsOutOfMemory() || status.IsCapacityError()) return ErrorKind::out_of_memory;
  if (status.IsInvalid() || status.IsTypeError()) return ErrorKind::invalid_input;
  if (status.IsNotImplemented()) return ErrorKind::unsupported;
  if (status.IsIOError()) return ErrorKind::io;
  return ErrorKind::other;
}

}  // namespace

void check(const arrow::Status& status) {
  if (!status.ok()) throw Error{kind_of(status), status.message()};
}

}  // namespace quorvane
