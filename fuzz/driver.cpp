// Connects a fuzz target to libFuzzer.

#include <cstdlib>
#include <fstream>

#include "base/error.h"
#include "fuzz.h"
#include "query/executor/execute_sql.h"
#include "query/executor/statements/check_conditions.h"

namespace quorvane::fuzz {
namespace {

/// Every input gets a folder with a new name, so that no cache knows its files.
uint64_t directory_number = 0;

/// Returns a folder that scripts/fuzz has made.
Path folder_named_by(const char* variable) {
  if (const char* folder = std::getenv(variable)) return folder;
  throw std::logic_error(concat(variable, " is not set: start the target through scripts/fuzz"));
}

Path write_file(Path path, std::string_view bytes) {
  std::ofstream(path, std::ios::binary) << bytes;
  return path;
}

}  // namespace

Path scratch_directory() { return folder_named_by("QUORVANE_FUZZ_SCRATCH") / std::to_string(directory_number); }

Path scratch_file(std::string_view name, std::string_view bytes) {
  std::filesystem::create_directories(scratch_directory());
  return write_file(scratch_directory() / name, bytes);
}

void run_sql(std::string_view text) {
  Session session(Database::open(scratch_directory()));
  ExecutorContext context(session);
  execute_sql(text, context);
}

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  quorvane::set_check_compiler(quorvane::compile_check);
  int number = 0;
  for (const std::string& seed : seeds())
    write_file(folder_named_by("QUORVANE_FUZZ_CORPUS") / concat("seed-", number++), seed);
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
  std::filesystem::remove_all(scratch_directory());
  ++directory_number;
  try {
    run({reinterpret_cast<const char*>(bytes), size});
  } catch (const Error&) {
    // Refusing bad input is what a parser should do.
  }
  return 0;
}

}  // namespace quorvane::fuzz
