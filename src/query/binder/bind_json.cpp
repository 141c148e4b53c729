// Members of a JSON column get slots of their own, so that all of one column can share the parsing.

#include <algorithm>

#include "data/text_column.h"
#include "query/binder/binder.h"
#include "query/expressions/kernel.h"

namespace quorvane {
namespace {

const sql::Function* as_call(const sql::SqlExpr& expr, std::string_view name, size_t arguments) {
  auto* call = expr.as<sql::Function>();
  return call && equals_ignoring_case(call->name, name) && call->args.size() == arguments ? call : nullptr;
}

const std::string* as_string(const sql::SqlExpr& expr) {
  auto* literal = expr.as<sql::Literal>();
  return literal && literal->value.is_string() ? &literal->value.as_bytes() : nullptr;
}

bool is_string(const sql::SqlExpr& expr, std::string_view text) { return as_string(expr) && *as_string(expr) == text; }

struct JsonExtraction {
  const sql::Name& column;
  JsonMember member;
};

/// Matches GET_JSON_OBJECT(column, 'path').
std::optional<JsonExtraction> match_json_member(const sql::SqlExpr& expr, JsonForm form) {
  auto* call = as_call(expr, "GET_JSON_OBJECT", 2);
  if (!call || !call->args[0]->is<sql::Column>() || !as_string(*call->args[1])) return std::nullopt;
  return JsonExtraction{call->args[0]->as<sql::Column>()->name, {*as_string(*call->args[1]), form}};
}

bool strips_array_syntax(const std::string* pattern) {
  auto has = [&](std::string_view part) { return pattern->find(part) != std::string::npos; };
  return pattern && (has("\\s") || (has("\\[") && has("\\]") && has("\"")));
}

/// Looks through the calls with which people prepare a JSON array for SPLIT.
std::optional<JsonExtraction> match_json_array_split(const sql::SqlExpr& expr) {
  if (auto* call = as_call(expr, "COALESCE", 2); call && is_string(*call->args[1], "[]"))
    return match_json_array_split(*call->args[0]);
  auto* call = as_call(expr, "REGEXP_REPLACE", 3);
  if (call && is_string(*call->args[2], "") && strips_array_syntax(as_string(*call->args[1])))
    return match_json_array_split(*call->args[0]);
  return match_json_member(expr, JsonForm::elements);
}

std::optional<JsonExtraction> match_json_extraction(const sql::SqlExpr& item) {
  auto* split = as_call(item, "SPLIT", 2);
  if (split && is_string(*split->args[1], ",")) return match_json_array_split(*split->args[0]);
  return match_json_member(item, JsonForm::as_written);
}

}  // namespace

BoundPtr SelectBinder::bind_json_member(const sql::SqlExpr& expr, Clause clause) {
  std::optional<JsonExtraction> extraction = match_json_member(expr, JsonForm::compact);
  if (!extraction) return nullptr;
  BoundPtr member = bind_expression(expr, {}, {.column = hooks_for(clause).column}, context());
  Slots inputs = columns_read(*member);
  if (inputs.empty() || !is_text(*slots()[inputs.front()].type)) return member;
  return slots().reading(slots().add({member->type(), std::move(inputs), member, nullptr, extraction->member}));
}

/// Where several select items read members of one column, they give their values as written, and SPLIT at commas gives
/// the elements of an array.
void SelectBinder::bind_sibling_json_items() {
  if (select_->grouping || has_windows_) return;
  std::map<Slot, std::vector<std::pair<Item*, JsonMember>>> by_column;
  for (Item& item : items_) {
    std::optional<JsonExtraction> extraction = item.expr ? match_json_extraction(*item.expr) : std::nullopt;
    BoundPtr column = extraction ? bind_name(extraction->column, Clause::item, Place::expression) : nullptr;
    if (column && column->column() && column->kind() == Kind::text)
      by_column[*column->column()].emplace_back(&item, extraction->member);
  }
  for (const auto& [column, siblings] : by_column) {
    if (siblings.size() < 2) continue;
    for (const auto& [item, member] : siblings) {
      auto find = [member = member](const Arguments& documents) {
        return find_json_members(documents[0], {&member, 1}, documents.context).front();
      };
      BoundPtr values = make_call(arrow::utf8(), {slots().reading(column)}, find);
      item->column.slot = slots().add({arrow::utf8(), {column}, values, nullptr, member});
    }
  }
}

}  // namespace quorvane
