#include "query/ast/walk.h"

#include <algorithm>

#include "query/ast/forms.h"
#include "query/ast/shapes.h"
#include "query/ast/statement.h"

namespace quorvane::sql {
namespace {

constexpr auto kEnter = [](const SqlExpr&) { return Walk::inside; };
constexpr auto kIgnore = [](const auto&) {};

struct Walker {
  ExprVisitor on_expr = kEnter;
  FunctionRef<void(const Name&)> on_name = kIgnore;
  FunctionRef<void(const FromItem&)> on_from_item = kIgnore;

  void operator()(const Name& name) const { on_name(name); }

  void operator()(const SqlExpr& expr) const {
    if (on_expr(expr) == Walk::inside) for_each_child(expr, *this);
  }

  void operator()(const FromItem& item) const {
    on_from_item(item);
    for_each_child(item, *this);
  }

  template <class T>
  void operator()(const T& part) const {
    if constexpr (PointerShape<T>) {
      if (part) (*this)(*part);
    } else {
      for_each_child(part, *this);
    }
  }
};

struct SourceReplacer {
  FunctionRef<std::optional<FromItem>(const FromItem&)> replacement;

  void operator()(FromItem& item) const {
    if (auto other = replacement(item)) {
      item = std::move(*other);
    } else {
      for_each_child(item, *this);
    }
  }

  template <class T>
  void operator()(T& part) const {
    if constexpr (PointerShape<T>) {
      if (!part) return;
      const auto copy = std::make_shared<std::remove_const_t<typename T::element_type>>(*part);
      (*this)(*copy);
      part = T(copy);
    } else {
      for_each_child(part, *this);
    }
  }
};

}  // namespace

void for_each_expr(const SqlExpr& tree, ExprVisitor visit) { Walker{.on_expr = visit}(tree); }
void for_each_expr(const SelectStatement& tree, ExprVisitor visit) { Walker{.on_expr = visit}(tree); }
void for_each_expr(const SqlStatement& tree, ExprVisitor visit) { Walker{.on_expr = visit}(tree); }

void for_each_name(const SqlExpr& tree, FunctionRef<void(const Name&)> visit) { Walker{.on_name = visit}(tree); }

void for_each_from_item(const SelectStatement& tree, FunctionRef<void(const FromItem&)> visit) {
  Walker{.on_from_item = visit}(tree);
}

void for_each_from_item(const SqlStatement& tree, FunctionRef<void(const FromItem&)> visit) {
  Walker{.on_from_item = visit}(tree);
}

SelectStatement replace_from_items(const SelectStatement& query,
                                   FunctionRef<std::optional<FromItem>(const FromItem&)> replacement) {
  SelectStatement copy = query;
  SourceReplacer{replacement}(copy);
  return copy;
}

std::vector<const Window*> window_calls(const SqlExpr& tree) {
  std::vector<const Window*> calls;
  for_each_expr(tree, [&](const SqlExpr& expr) {
    if (const auto* call = expr.as<Window>()) calls.push_back(call);
    return subquery_of(expr) || expr.is<Window>() ? Walk::past : Walk::inside;
  });
  return calls;
}

void collect_expr_columns(const SqlExpr& tree, std::vector<std::string>& columns) {
  const auto add_row_id = [&](const SqlExpr& expr) {
    if (expr.is<FtsMatch>() || expr.is<FtsScore>()) columns.push_back("_id");
    return Walk::inside;
  };
  Walker{.on_expr = add_row_id, .on_name = [&](const Name& name) { columns.push_back(name.column); }}(tree);
}

}  // namespace quorvane::sql
