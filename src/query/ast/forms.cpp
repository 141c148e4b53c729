#include "query/ast/forms.h"

namespace quorvane::sql {

const SelectStatement* subquery_of(const SqlExpr& expr) {
  if (auto* scalar = expr.as<ScalarSubquery>()) return scalar->stmt.get();
  if (auto* exists = expr.as<ExistsSubquery>()) return exists->stmt.get();
  if (auto* in = expr.as<InSubquery>()) return in->stmt.get();
  return nullptr;
}

bool is_lone_star(const SelectStatement& select) {
  return select.columns.size() == 1 && select.columns.front().is<All>();
}

std::optional<LiteralComparison> as_literal_comparison(const SqlExpr& expr) {
  using enum BinaryOperator;
  constexpr BinaryOperator kMirrored[] = {Eq, NotEq, Gt, Ge, Lt, Le};
  auto* chain = expr.as<BinaryOp>();
  if (!chain || chain->precedence() != Precedence::Comparison) return std::nullopt;
  const auto& [op, second] = chain->rest.front();
  const bool is_mirrored = chain->first->is<Literal>();
  auto* column = (is_mirrored ? second : chain->first)->as<Column>();
  auto* literal = (is_mirrored ? chain->first : second)->as<Literal>();
  if (!column || !literal) return std::nullopt;
  return LiteralComparison{column->name.column, is_mirrored ? kMirrored[size_t(op)] : op, literal->value, is_mirrored};
}

}  // namespace quorvane::sql
