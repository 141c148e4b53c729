// What happens between the opening of a data file and its scan, where Python cannot step in.

#include <doctest/doctest.h>

#include <fstream>

#include "files/input/file_request.h"
#include "files/input/file_table.h"
#include "files/open_files.h"
#include "scratch_directory.h"

namespace quorvane {
namespace {

TEST_CASE("a file that shrinks while it is read is an error") {
  const ScratchDirectory scratch;
  for (const auto& [name, line] : {std::pair{"f.csv", "1,2\n"}, {"f.json", "{\"a\": 1}\n"}}) {
    const Path path = scratch.path / name;
    std::ofstream file(path);
    for (int row = 0; row < 1000; ++row) file << line;
    file.close();

    CallContext context;
    const FileTablePtr table = open_file_table(read_file_by_extension(path), context);
    std::filesystem::resize_file(path, 100);
    const FileTable::MorselReader read = table->scan({.columns = {0}}, context);
    CHECK_THROWS_WITH(read(0, [](const BatchPtr&) { return true; }),
                      doctest::Contains("became shorter while it was read"));
  }
}

}  // namespace
}  // namespace quorvane
