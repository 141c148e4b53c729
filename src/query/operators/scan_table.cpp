#include "query/operators/scan_table.h"

#include <arrow/record_batch.h>

#include "data/array_writer.h"
#include "storage/aggregate/group_codes.h"

namespace quorvane {
namespace {

/// Coding a plain text column reads all of its segment, which doesn't pay for a few rows.
constexpr int64_t kRowsWorthCodes = 4096;

}  // namespace

Stream scan_table(SnapshotPtr snapshot, Scan started, std::vector<int> columns, ScanBatches batches) {
  auto scan = std::make_shared<const Scan>(std::move(started));
  ArrowSchemaPtr schema = schema_of_columns(*snapshot->schema, columns);
  // The snapshot is captured because the scan only borrows it.
  auto produce = [snapshot, scan, schema, batches, columns = std::move(columns)](size_t number, Emit emit) {
    const Selection& morsel = scan->morsels()[number];
    SegmentReader reader = scan->reader(morsel);
    ArrowSchemaPtr encoded = schema;
    std::vector<std::optional<CodedTexts>> coded;
    auto emit_rows = [&](const RowSelection& rows) {
      while (rows.count >= kRowsWorthCodes && coded.size() < columns.size())
        coded.push_back(CodedTexts::open(reader, columns[coded.size()]));
      arrow::ArrayVector values;
      for (size_t i = 0; i < columns.size(); ++i)
        values.push_back(!coded.empty() && coded[i] ? coded[i]->values(rows) : reader.values(columns[i], rows));
      const BatchPtr batch = make_batch(encoded, rows.count, std::move(values));
      encoded = batch->schema();
      return emit(batch);
    };
    if (batches == ScanBatches::small) return scan->for_each_passing(morsel, reader, emit_rows);
    if (const Selection passing = scan->passing(morsel, reader); passing.count > 0) emit_rows(passing.rows());
  };
  return {schema, scan->morsels().size(), std::move(produce)};
}

}  // namespace quorvane
