#include "query/operators/set_operation.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include "base/parallel.h"
#include "data/array_writer.h"
#include "data/take_rows.h"
#include "query/operators/aggregate/grouping.h"
#include "query/operators/aggregate/partitioned_groups.h"
#include "query/operators/collect.h"
#include "query/operators/columns.h"

namespace quorvane {
namespace {

Stream one_after_the_other(Stream first, Stream second) {
  return {first.schema, first.morsels + second.morsels, [first, second](size_t morsel, Emit emit) {
            if (morsel < first.morsels) return first.produce(morsel, emit);
            second.produce(morsel - first.morsels, emit);
          }};
}

/// The rows of a batch as a hash set.
class RowSet {
 public:
  RowSet(const BatchPtr& rows, CallContext& context)
      : layout_(types_at(*rows->schema(), all_positions(*rows->schema()))), groups_(layout_, rows->num_rows()) {
    PoolVector<GroupId> unused(rows->num_rows());
    groups_.add_columns(rows->columns(), unused, context);
  }

  PoolVector<uint32_t> rows_where(bool is_member, const arrow::RecordBatch& batch) const {
    PoolVector<uint32_t> rows(batch.num_rows());
    groups_.find(KeyWords(layout_, batch.columns(), rows.size()).keys(), rows.data());
    size_t count = 0;
    for (size_t row = 0; row < rows.size(); ++row)
      if ((rows[row] != GroupTable::kAbsent) == is_member) rows[count++] = row;
    rows.resize(count);
    return rows;
  }

 private:
  KeyLayout layout_;
  PartitionedGroups groups_;
};

Stream rows_where(bool is_member, Stream rows, std::shared_ptr<const RowSet> set) {
  return {rows.schema, rows.morsels, [=](size_t morsel, Emit emit) {
            rows.produce(morsel, [&](const BatchPtr& batch) {
              const PoolVector<uint32_t> kept = set->rows_where(is_member, *batch);
              std::vector<ArrayPtr> columns;
              for (const ArrayPtr& column : batch->columns()) columns.push_back(take_rows(*column, kept));
              return kept.empty() || emit(make_batch(rows.schema, kept.size(), std::move(columns)));
            });
          }};
}

}  // namespace

Stream set_operation(SetOperator op, bool all, Stream left, Stream right, CallContext& context) {
  const std::vector<int> columns = all_positions(*left.schema);
  if (op == SetOperator::unite) {
    left = one_after_the_other(std::move(left), std::move(right));
  } else {
    auto set = std::make_shared<const RowSet>(collect(distinct_rows(right, columns, context), context), context);
    left = rows_where(op == SetOperator::intersect, std::move(left), std::move(set));
  }
  return all ? left : distinct_rows(left, columns, context);
}

}  // namespace quorvane
