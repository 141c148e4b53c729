// The member functions of syntax tree nodes, and small queries on single nodes.
#include <algorithm>
#include <array>

#include "base/strings.h"
#include "query/ast/statement.h"

namespace quorvane::sql {
namespace {

constexpr std::array<std::string_view, 5> kAggregateNames = {"COUNT", "SUM", "AVG", "MIN", "MAX"};

}  // namespace

SqlExpr::SqlExpr() = default;
SqlExpr::SqlExpr(const SqlExpr&) = default;
SqlExpr::SqlExpr(SqlExpr&&) noexcept = default;
SqlExpr& SqlExpr::operator=(const SqlExpr&) = default;
SqlExpr& SqlExpr::operator=(SqlExpr&&) noexcept = default;
SqlExpr::~SqlExpr() = default;

SqlStatement::SqlStatement() = default;
SqlStatement::SqlStatement(const SqlStatement&) = default;
SqlStatement::SqlStatement(SqlStatement&&) noexcept = default;
SqlStatement& SqlStatement::operator=(const SqlStatement&) = default;
SqlStatement& SqlStatement::operator=(SqlStatement&&) noexcept = default;
SqlStatement::~SqlStatement() = default;

const SqlExpr& without_parens(const SqlExpr& expr) {
  const auto* paren = expr.as<Paren>();
  return paren ? without_parens(*paren->expr) : expr;
}

std::string_view aggregate_name(AggregateFunction function) { return kAggregateNames[static_cast<size_t>(function)]; }

std::optional<AggregateFunction> find_aggregate(std::string_view name) {
  const auto found =
      std::ranges::find_if(kAggregateNames, [&](auto known) { return equals_ignoring_case(known, name); });
  if (found == kAggregateNames.end()) return std::nullopt;
  return static_cast<AggregateFunction>(found - kAggregateNames.begin());
}

std::optional<Aggregate> as_plain_aggregate(const SqlExpr& expr) {
  const auto* call = expr.as<Function>();
  if (!call || call->args.size() > 1) return std::nullopt;
  const bool distinct = call->name == kCountDistinct;
  const auto function = distinct ? AggregateFunction::Count : find_aggregate(call->name);
  const ExprPtr argument = call->args.empty() ? nullptr : call->args.front();
  if (!function || (argument && !argument->is<Column>() && !argument->is<Literal>())) return std::nullopt;
  return Aggregate{*function, argument, distinct, {}};
}

std::span<const Value> ValueRows::row(size_t row) const {
  return {cells.begin() + (row == 0 ? 0 : row_ends[row - 1]), cells.begin() + row_ends[row]};
}

bool ValueRows::is_default(size_t row, size_t column) const {
  return std::ranges::binary_search(defaults, (row == 0 ? 0 : row_ends[row - 1]) + column);
}

}  // namespace quorvane::sql
