#include "files/parquet/parquet_library.h"

#include <dlfcn.h>

#include "base/error.h"
#include "base/file.h"

namespace quorvane {
namespace {

const ParquetLibrary* load_library() {
  // This is $ORIGIN, which dlopen itself would expand wrongly if a sanitizer intercepts the call.
  Dl_info module{};
  dladdr(reinterpret_cast<void*>(&load_library), &module);
  const Path path = Path(module.dli_fname).replace_filename("libquorvane_parquet.so");
  void* library = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
  void* entry = library ? dlsym(library, "quorvane_parquet_library") : nullptr;
  if (!entry)
    throw Error{ErrorKind::unsupported, "Cannot load the Parquet library (", dlerror(), "); install Quorvane again"};
  return reinterpret_cast<decltype(&quorvane_parquet_library)>(entry)();
}

}  // namespace

const ParquetLibrary& parquet_library() {
  static const ParquetLibrary* library = load_library();
  return *library;
}

}  // namespace quorvane
