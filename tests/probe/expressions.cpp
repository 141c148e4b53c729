// Expressions over the columns of a pyarrow table.

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include "data/take_rows.h"
#include "probe.h"
#include "query/expressions/bind.h"
#include "query/expressions/evaluate.h"
#include "query/expressions/functions/function.h"
#include "query/parser/parse.h"

namespace quorvane::python {
namespace {

using Picked = std::optional<std::vector<uint16_t>>;

RowSelection rows_of(const arrow::RecordBatch& batch, const Picked& selected) {
  return selected ? RowSelection{0, std::ssize(*selected), selected->data()} : RowSelection{0, batch.num_rows()};
}

BoundPtr bound(decltype(bind_expression) bind, std::string_view text, const arrow::RecordBatch& batch,
               CallContext& context) {
  std::vector<ScopeColumn> columns;
  for (const auto& field : batch.schema()->fields()) columns.push_back({.name = field->name(), .type = field->type()});
  return bind(*sql::parse_condition(text), columns, {}, context);
}

ArrayPtr evaluate_text(std::string_view text, const BatchPtr& batch, const Picked& selected,
                       std::optional<uint64_t> memory) {
  return without_gil([&] {
    CallContext context;
    context.memory.limit = memory.value_or(UINT64_MAX);
    BoundPtr expression = bound(bind_expression, text, *batch, context);
    ArrayPtr values = without_dictionary(evaluate(*expression, BatchScope(*batch), rows_of(*batch, selected), context));
    check(values->Validate());
    return values;
  });
}

ArrayPtr mask(std::string_view text, const BatchPtr& batch, const Picked& selected) {
  return without_gil([&] {
    CallContext context;
    RowSelection rows = rows_of(*batch, selected);
    BoolWriter passing(rows.count);
    evaluate_mask(*bound(bind_condition, text, *batch, context), BatchScope(*batch), rows, passing.words(), context);
    return passing.finish();
  });
}

const Functions kFunctions{
    function<evaluate_text>("evaluate(expression, table, picked=None, memory=None)",
                            "Computes all rows, or the picked ones, within a budget of bytes."),
    function<mask>("mask(condition, table, picked=None)", "Tells for each row whether the condition is true."),
    function<function_names>("functions()", "Lists the names of the scalar functions."),
};

}  // namespace
}  // namespace quorvane::python
