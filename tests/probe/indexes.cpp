// Look-ups in the indexes of a table. Values come as Arrow data; the answer is a list of ids, or None.

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include "data/cell.h"
#include "database.h"
#include "storage/index/index_lookup.h"

namespace quorvane::python {
namespace {

using Answer = std::optional<std::vector<uint64_t>>;

Answer ask(ProbeDatabase& probe, std::string_view name, auto look_up) {
  CallContext context;
  TablePtr table = probe.database->table(name);
  std::optional<RowIds> ids = look_up(*table, table->snapshot(), context);
  if (!ids) return std::nullopt;
  std::vector<uint64_t> numbers;
  for (RowId id : *ids) numbers.push_back(number_of(id));
  return numbers;
}

/// Takes the low and the high bound; NULL stands for none.
Range<Value> range_of(const arrow::Array& bounds, bool open) {
  auto bound = [&](int row) {
    return bounds.IsNull(row) ? std::nullopt : std::optional(Bound<Value>{value_from_array(bounds, row), open});
  };
  return {bound(0), bound(1)};
}

Answer find_values(ProbeDatabase& probe, std::string_view table, std::string column, ArrayPtr values) {
  OneOf<Value> wanted;
  for (int64_t row = 0; row < values->length(); ++row) wanted.values.push_back(value_from_array(*values, row));
  return ask(probe, table, [&](Table& open, const SnapshotPtr& now, CallContext& context) {
    return index_lookup_predicate(open, now, column, wanted, context);
  });
}

Answer find_range(ProbeDatabase& probe, std::string_view table, std::string column, ArrayPtr bounds, bool is_open) {
  return ask(probe, table, [&](Table& open, const SnapshotPtr& now, CallContext& context) {
    return index_lookup_predicate(open, now, column, range_of(*bounds, is_open), context);
  });
}

Answer find_key(ProbeDatabase& probe, std::string_view table, std::vector<std::string> columns, BatchPtr row,
                std::optional<BatchPtr> bounds) {
  KnownValues known;
  for (int i = 0; i < row->num_columns(); ++i) known[row->column_name(i)] = value_from_array(*row->column(i), 0);
  std::optional<ColumnRange> range;
  if (bounds) range = {(*bounds)->column_name(0), range_of(*(*bounds)->column(0), false)};
  return ask(probe, table, [&](Table& open, const SnapshotPtr& now, CallContext& context) {
    std::optional<RowIds> ids = index_lookup_full_key(open, now, columns, known, context);
    return ids ? ids : index_lookup_prefix(open, now, columns, known, range, context);
  });
}

const Methods<ProbeDatabase> kLookups{
    method<find_values>("find_values(table, column, values)"),
    method<find_range>("find_range(table, column, bounds, open=False)"),
    method<find_key>("find_key(table, columns, row, bounds=None)",
                     "Asks the index over the columns for one row's values."),
};

}  // namespace
}  // namespace quorvane::python
