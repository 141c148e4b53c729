#include "query/executor/operators/set_operation.h"

#include <arrow/array.h>
#include <arrow/compute/cast.h>
#include <arrow/record_batch.h>

#include "base/error.h"
#include "base/parallel.h"
#include "data/array_writer.h"
#include "data/take_rows.h"
#include "data/text_column.h"
#include "query/executor/operators/collect.h"
#include "query/executor/operators/columns.h"
#include "query/executor/operators/grouping.h"
#include "query/executor/operators/groups/partitioned_groups.h"

namespace quorvane {
namespace {

/// Returns null if the types don't go together.
TypePtr common_type(const TypePtr& left, const TypePtr& right) {
  if (left->Equals(right) || right->id() == arrow::Type::NA) return left;
  if (left->id() == arrow::Type::NA) return right;
  if (!arrow::is_numeric(left->id()) || !arrow::is_numeric(right->id())) return nullptr;
  return arrow::is_floating(left->id()) || arrow::is_floating(right->id()) ? arrow::float64() : arrow::int64();
}

ArrayPtr converted(const ArrayPtr& column, const TypePtr& type) {
  if (plain_type(column->type())->Equals(type)) return column;
  if (column->type_id() == arrow::Type::NA) return make_null_array(type, column->length());
  arrow::compute::CastOptions options;
  options.allow_float_truncate = true;
  return take(arrow::compute::Cast(*column, type, options));
}

Stream converted(Stream rows, const ArrowSchemaPtr& schema) {
  return {schema, rows.pieces, [rows, schema](size_t piece, Emit emit) {
            rows.produce(piece, [&](const BatchPtr& batch) {
              std::vector<ArrayPtr> columns;
              for (int i = 0; i < schema->num_fields(); ++i)
                columns.push_back(converted(batch->column(i), schema->field(i)->type()));
              return emit(make_batch(schema, batch->num_rows(), std::move(columns)));
            });
          }};
}

Stream one_after_the_other(Stream first, Stream second) {
  return {first.schema, first.pieces + second.pieces, [first, second](size_t piece, Emit emit) {
            piece < first.pieces ? first.produce(piece, emit) : second.produce(piece - first.pieces, emit);
          }};
}

/// Tells for rows whether they are among those of a batch.
class RowSet {
 public:
  RowSet(const BatchPtr& rows, Work& work)
      : layout_(types_at(*rows->schema(), all_positions(*rows->schema()))), groups_(layout_, rows->num_rows()) {
    PoolVector<GroupId> unused(rows->num_rows());
    groups_.add_columns(rows->columns(), unused, work);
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
  return {rows.schema, rows.pieces, [=](size_t piece, Emit emit) {
            rows.produce(piece, [&](const BatchPtr& batch) {
              const PoolVector<uint32_t> kept = set->rows_where(is_member, *batch);
              std::vector<ArrayPtr> columns;
              for (const ArrayPtr& column : batch->columns()) columns.push_back(take_rows(*column, kept));
              return kept.empty() || emit(make_batch(rows.schema, kept.size(), std::move(columns)));
            });
          }};
}

}  // namespace

ArrowSchemaPtr set_operation_schema(const arrow::Schema& left, const arrow::Schema& right) {
  if (left.num_fields() != right.num_fields())
    throw Error{ErrorKind::invalid_data, "Set operation requires same number of columns"};
  arrow::FieldVector fields;
  for (int i = 0; i < left.num_fields(); ++i) {
    const TypePtr left_type = plain_type(left.field(i)->type()), right_type = plain_type(right.field(i)->type());
    const TypePtr type = common_type(left_type, right_type);
    if (!type)
      throw Error{ErrorKind::invalid_data,
                  "Set operation has incompatible types in column ",
                  i + 1,
                  ": ",
                  left_type->ToString(),
                  " and ",
                  right_type->ToString(),
                  "; cast one side"};
    fields.push_back(arrow::field(left.field(i)->name(), type));
  }
  return arrow::schema(std::move(fields));
}

Stream set_operation(SetOperator op, bool all, Stream left, Stream right, MemoryCharge& charge, Work& work) {
  const ArrowSchemaPtr schema = set_operation_schema(*left.schema, *right.schema);
  const std::vector<int> columns = all_positions(*schema);
  left = converted(std::move(left), schema);
  right = converted(std::move(right), schema);
  if (op == SetOperator::unite) {
    left = one_after_the_other(std::move(left), std::move(right));
  } else {
    auto set = std::make_shared<const RowSet>(collect(distinct_rows(right, columns, charge, work), work), work);
    left = rows_where(op == SetOperator::intersect, std::move(left), std::move(set));
  }
  return all ? left : distinct_rows(left, columns, charge, work);
}

}  // namespace quorvane
