// A CSV file is outside input. Besides, cutting it into morsels must not change its rows.

#include <arrow/compare.h>
#include <arrow/record_batch.h>

#include <cstdlib>

#include <arrow/type.h>

#include "data/concatenate.h"
#include "files/csv/csv_table.h"
#include "files/input/input_file.h"
#include "fuzz.h"

namespace quorvane::fuzz {
namespace {

BatchPtr read_rows(const FileRequest& request, uint64_t morsel_bytes) {
  set_text_morsel_bytes(morsel_bytes);
  CallContext context;
  const FileTablePtr file = read_csv_file(request, context);
  file->make_types_exact(context);
  FileScan scan;
  for (int column = 0; column < file->schema()->num_fields(); ++column) scan.columns.push_back(column);
  const FileTable::MorselReader read = file->scan(scan, context);
  std::vector<BatchPtr> batches;
  for (size_t morsel = 0; morsel < file->morsels(); ++morsel)
    read(morsel, [&](const BatchPtr& batch) { return batches.push_back(batch), true; });
  return concatenate(file->schema(), batches, context);
}

}  // namespace

std::vector<std::string> seeds() {
  return {"n,x,s,d,b,v\n1,2.5,\"a \"\"b\"\",\r\nc\",2024-01-02,\\x01,\"[1,2]\"\r\n\n,nan,5\" disk,7,null,\n"};
}

void run(std::string_view text) {
  const std::string path = scratch_file("f.csv", text);
  const FileRequest request{.path = path, .options = {{"on_bad_lines", "skip"}}};
  if (!read_rows(request, 1 << 20)->Equals(*read_rows(request, 24), arrow::EqualOptions().nans_equal(true)))
    std::abort();
  run_sql(concat("CREATE TABLE t (n UTINYINT, x DOUBLE, s TEXT, d DATE, b BLOB, v FLOAT32_VECTOR); SELECT * FROM '",
                 path, "' LIMIT 2; COPY t FROM '", path, "' (ignore_errors); SELECT COUNT(*) FROM '", path, "'"));
}

}  // namespace quorvane::fuzz
