#include "query/expressions/functions/arrays.h"

#include <algorithm>

#include "base/error.h"
#include "query/expressions/casts.h"
#include "query/expressions/evaluate.h"
#include "query/expressions/functions/function.h"
#include "query/expressions/functions/text.h"

namespace quorvane {
namespace {

int64_t element_count(Text array) { return std::ranges::count(array, kElementSeparator[0]) + 1; }

/// Returns the offset at which an element starts, or the text's size plus one if there is no such element.
size_t element_start(Text array, int64_t index) {
  size_t start = 0;
  for (; index > 0 && start <= array.size(); --index)
    start = std::min(array.find(kElementSeparator, start), array.size()) + 1;
  return start;
}

/// Returns at most `count` elements from the one at `index` on. `count` must be positive.
std::optional<Text> elements(Text array, int64_t index, int64_t count) {
  size_t start = element_start(array, index);
  if (index < 0 || start > array.size()) return std::nullopt;
  array.remove_prefix(start);
  return array.substr(0, element_start(array, count) - 1);
}

/// Counts from 1, or from the end if `start` is negative.
Text slice(Text array, int64_t start, int64_t length) {
  int64_t index = start >= 1 ? start - 1 : std::max<int64_t>(element_count(array) + start, 0);
  return length > 0 ? elements(array, index, length).value_or("") : "";
}

void append_sorted(TextWriter& out, Text array) {
  std::vector<Text> sorted;
  for (size_t start = 0; start <= array.size(); start += sorted.back().size() + 1)
    sorted.push_back(*elements(array.substr(start), 0, 1));
  std::ranges::sort(sorted);
  out.append(join(sorted, kElementSeparator));
}

BoundPtr bind_array(FunctionCall& call) {
  return make_joined(make_constant(Value::string(std::string(kElementSeparator))), call.arguments());
}

/// Joins the texts of all rows, with the separator of the first, and gives every row that one text.
class GroupConcat final : public BoundExpr {
 public:
  GroupConcat(BoundPtr texts, BoundPtr separator) : BoundExpr(arrow::utf8(), {std::move(texts), std::move(separator)}) {
    needs_all_rows_ = true;
    volatile_ = false;
    sole_text_column_ = kNoColumn;
  }

  ArrayPtr total(const Block& all) const override {
    ArrayPtr values = evaluate(*operands()[0], all);
    ArrayPtr separator = operands()[1]->values(all.with(all.rows.slice(0, 1)));
    const TextColumn texts(*values);
    Text between = Cells<std::optional<Text>>(*separator)[0].value_or(","), before = "";
    TextWriter out(1, 0, &all.context.memory);
    for (int64_t row = 0; row < texts.size(); ++row) {
      if (row % kMorselRows == 0) all.context.check_cancelled();
      if (texts.is_null(row)) continue;
      out.append(std::exchange(before, between));
      out.append(texts[row]);
    }
    out.end_cell();
    return out.finish();
  }

 private:
  ArrayPtr compute(const Block& block) const override { return block.totals->at(this); }
};

BoundPtr bind_group_concat(FunctionCall& call) {
  BoundPtr texts = coerce_argument(call, 0, Parameter::text);
  return std::make_shared<GroupConcat>(std::move(texts), coerce_argument(call, 1, Parameter::text, WrongType::is_null));
}

}  // namespace

BoundPtr make_array_index(BoundPtr array, BoundPtr index) {
  array = try_convert_to_text(std::move(array));
  if (!array) throw Error{ErrorKind::invalid_data, "Array index requires array expression"};
  if (!is_number(index->kind()) && index->kind() != Kind::null)
    throw Error{ErrorKind::invalid_data, "Array index must be a number, not ", type_name(*index->type())};
  return make_call(arrow::utf8(), {std::move(array), convert(std::move(index), arrow::int64())},
                   row_kernel([](Text text, int64_t place) { return elements(text, place, 1); }));
}

FunctionFamily array_functions() {
  // clang-format off
  return {
      {{"ARRAY"}, 0, kAnyNumber, "", "", bind_array},
      {{"SPLIT"}, 2, 2, "SPLIT requires 2 arguments", "SPLIT requires string arguments",
       rows([](TextWriter& out, Text text, Text cut) { append_replaced(out, text, cut, kElementSeparator); })},
      {{"SIZE"}, 1, 1, "SIZE requires 1 argument", "SIZE requires an array or map value",
       rows([](Text array) { return array.empty() ? 0 : element_count(array); })},
      {{"SLICE"}, 3, 3, "SLICE requires 3 arguments", "SLICE requires array, integer, integer", rows<slice>()},
      {{"SORT_ARRAY"}, 1, 1, "SORT_ARRAY requires 1 argument", "SORT_ARRAY requires an array value",
       rows<append_sorted>()},
      // A map is the text that it was made from.
      {{"STR_TO_MAP"}, 1, 3, "STR_TO_MAP requires 1-3 arguments", "",
       [](FunctionCall& call) { return call.argument(0); }},
      {{"GROUP_CONCAT", "LISTAGG"}, 1, kAnyNumber, "GROUP_CONCAT requires 1+ argument", "GROUP_CONCAT requires string",
       bind_group_concat},
  };
  // clang-format on
}

}  // namespace quorvane
