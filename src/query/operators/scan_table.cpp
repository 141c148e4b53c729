#include "query/operators/scan_table.h"

#include <arrow/record_batch.h>

#include "data/array_writer.h"

namespace quorvane {

Stream scan_table(SnapshotPtr snapshot, Scan started, std::vector<int> columns, ScanBatches batches) {
  auto scan = std::make_shared<const Scan>(std::move(started));
  ArrowSchemaPtr schema = schema_of_columns(*snapshot->schema, columns);
  // The snapshot is captured because the scan only borrows it.
  auto produce = [snapshot, scan, schema, batches, columns = std::move(columns)](size_t number, Emit emit) {
    const Selection& morsel = scan->morsels()[number];
    SegmentReader reader = scan->reader(morsel);
    ArrowSchemaPtr encoded = schema;
    auto emit_rows = [&](const RowSelection& rows) {
      arrow::ArrayVector values;
      for (int column : columns) values.push_back(reader.values(column, rows));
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
