#include "query/expressions/evaluate.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include "base/numbers.h"
#include "base/parallel.h"
#include "data/array_writer.h"
#include "data/concatenate.h"

namespace quorvane {
namespace {

using Totals = std::unordered_map<const BoundExpr*, ArrayPtr>;

/// Computes the nodes that need all rows, inner ones first.
void add_totals(const BoundExpr& node, const Block& all, Totals& totals) {
  if (!node.needs_all_rows()) return;
  for (const BoundPtr& operand : node.operands()) add_totals(*operand, all, totals);
  if (ArrayPtr total = node.total(all)) totals.emplace(&node, std::move(total));
}

size_t block_count(const RowSelection& rows) { return divide_up(rows.count, kExpressionBlockRows); }

Block nth_block(const Block& all, size_t n) {
  int64_t first = n * kExpressionBlockRows;
  return all.with(all.rows.slice(first, std::min(kExpressionBlockRows, all.rows.count - first)));
}

}  // namespace

ArrayPtr evaluate(const BoundExpr& expression, const Block& all) {
  if (all.rows.count <= kMorselRows || expression.column() || expression.is_uniform()) return expression.values(all);
  auto parts =
      map_ordered(all.context, block_count(all.rows), [&](size_t n) { return expression.values(nth_block(all, n)); });
  return concatenate(expression.type(), parts, all.context);
}

ArrayPtr evaluate(const BoundExpr& expression, const Scope& scope, const RowSelection& rows, CallContext& context) {
  if (rows.count == 0) return make_null_array(expression.type(), 0);
  Totals totals;
  Block all{scope, rows, context, &totals};
  add_totals(expression, all, totals);
  return evaluate(expression, all);
}

void evaluate_mask(const BoundExpr& condition, const Scope& scope, const RowSelection& rows, uint64_t* bits,
                   CallContext& context) {
  if (rows.count == 0) return;
  Totals totals;
  Block all{scope, rows, context, &totals};
  add_totals(condition, all, totals);
  auto test = [&](size_t n) { condition.mask(nth_block(all, n), bits + n * kExpressionBlockRows / 64); };
  if (rows.count > kMorselRows) return parallel_for(context, block_count(rows), test);
  for (size_t n = 0; n < block_count(rows); ++n) test(n);
}

}  // namespace quorvane
