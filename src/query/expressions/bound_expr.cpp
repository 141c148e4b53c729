#include "query/expressions/bound_expr.h"

#include <arrow/array.h>

#include <algorithm>
#include <set>

#include "base/stack.h"
#include "data/take_rows.h"
#include "data/text_column.h"
#include "query/expressions/entry_results.h"
#include "query/expressions/kernel.h"

namespace quorvane {

Kind kind_of(const arrow::DataType& type) {
  if (is_text(type)) return Kind::text;
  if (is_bytes(type)) return Kind::bytes;
  switch (type.id()) {
    case arrow::Type::BOOL:
      return Kind::boolean;
    case arrow::Type::INT64:
      return Kind::integer;
    case arrow::Type::DOUBLE:
      return Kind::floating;
    case arrow::Type::DATE32:
      return Kind::date;
    case arrow::Type::TIMESTAMP:
      return static_cast<const arrow::TimestampType&>(type).unit() == arrow::TimeUnit::MICRO ? Kind::timestamp
                                                                                             : Kind::other;
    default:
      return Kind::other;
  }
}

std::string type_name(const arrow::DataType& type) {
  static constexpr std::string_view kNames[] = {"Null", "Boolean", "Int64",  "Float64",
                                                "Utf8", "Binary",  "Date32", "Timestamp"};
  Kind kind = kind_of(type);
  return kind == Kind::other ? type.ToString() : std::string(kNames[static_cast<size_t>(kind)]);
}

BoundExpr::BoundExpr(TypePtr type, std::vector<BoundPtr> operands)
    : kind_(kind_of(*type)), type_(std::move(type)), operands_(std::move(operands)) {
  std::set<int> text_columns;
  bool reads_only_texts = true;
  for (const BoundPtr& operand : operands_) {
    volatile_ |= operand->volatile_;
    needs_all_rows_ |= operand->needs_all_rows_;
    int column = operand->sole_text_column_;
    if (column != kNoColumn && column != sole_text_column_)
      sole_text_column_ = sole_text_column_ == kNoColumn ? column : kOtherColumns;

    if (column >= 0)
      text_columns.insert(column);
    else if (operand->entry_results_)
      text_columns.insert(operand->entry_results_->columns().begin(), operand->entry_results_->columns().end());
    else
      reads_only_texts &= column == kNoColumn;
  }
  if (reads_only_texts && !text_columns.empty() && text_columns.size() <= EntryResults::kMostColumns)
    entry_results_ = std::make_unique<EntryResults>(*this, std::vector(text_columns.begin(), text_columns.end()));
}

BoundExpr::~BoundExpr() = default;

bool BoundExpr::tries_dictionary(const Block& block) const {
  return entry_results_ && !block.dictionary_tried && !volatile_ && !needs_all_rows_;
}

ArrayPtr BoundExpr::values(const Block& block) const {
  ArrayPtr result = values_or_one(block);
  if (result->length() == block.rows.count) return result;
  return refer_to_rows(without_dictionary(result), std::vector<uint32_t>(block.rows.count, 0));
}

ArrayPtr BoundExpr::values_or_one(const Block& block) const {
  check_stack_room();
  if (ArrayPtr looked_up = tries_dictionary(block) ? entry_results_->values(block) : nullptr) return looked_up;
  return is_uniform() ? compute(block.with({0, 1})) : compute(block);
}

void BoundExpr::mask(const Block& block, uint64_t* bits) const {
  check_stack_room();
  if (tries_dictionary(block) && entry_results_->mask(block, bits)) return;
  compute_mask(block, bits);
}

void BoundExpr::compute_mask(const Block& block, uint64_t* bits) const {
  write_true_bits(*values_or_one(block), block.rows.count, bits);
}

std::vector<int> columns_read(const BoundExpr& expression) {
  std::set<int> columns;
  for (std::vector<const BoundExpr*> waiting{&expression}; !waiting.empty();) {
    const BoundExpr* node = waiting.back();
    waiting.pop_back();
    if (auto column = node->column()) columns.insert(*column);
    for (const BoundPtr& operand : node->operands()) waiting.push_back(operand.get());
  }
  return {columns.begin(), columns.end()};
}

}  // namespace quorvane
