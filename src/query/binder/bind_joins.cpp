#include <algorithm>

#include "query/ast/walk.h"
#include "query/binder/binder.h"
#include "query/binder/source_map.h"
#include "query/expressions/logic.h"

namespace quorvane {
namespace {

using Operands = std::pair<const sql::SqlExpr*, const sql::SqlExpr*>;

constexpr JoinKind kKindOfJoinType[] = {JoinKind::inner, JoinKind::left, JoinKind::right, JoinKind::full,
                                        JoinKind::inner, JoinKind::semi, JoinKind::anti};

/// Appends the operands of each conjunct that is an equality.
void list_equalities(const sql::SqlExpr& condition, std::vector<Operands>& equalities) {
  auto* run = sql::without_parens(condition).as<sql::BinaryOp>();
  if (!run) return;
  const sql::Operation& second = run->rest.front();
  if (second.op == sql::BinaryOperator::Eq) equalities.emplace_back(run->first.get(), second.operand.get());
  if (second.op != sql::BinaryOperator::And) return;
  list_equalities(*run->first, equalities);
  for (const sql::Operation& next : run->rest) list_equalities(*next.operand, equalities);
}

enum class Side { none, either, left, right };

/// Returns the side of the last join that the names of an operand refer to.
Side side_of(const sql::SqlExpr& operand, const SourceColumns& columns) {
  const NamedSource& right = columns.sources().back();
  Side side = Side::none;
  sql::for_each_name(operand, [&](const sql::Name& name) {
    SourceColumn column = columns.find(name);
    if (!column || side == Side::left || side == Side::right) return;
    if (column.source == &right)
      side = Side::right;
    else
      side = name.table.empty() && column_of(right, name.column) ? Side::either : Side::left;
  });
  return side;
}

/// Returns the right side's operand, or null unless the equality is between the two sides.
const sql::SqlExpr* operand_of_right_side(const Operands& equality, const SourceColumns& columns) {
  auto may_be = [&](Side side, const sql::SqlExpr* operand) {
    Side named = side_of(*operand, columns);
    return named == side || named == Side::either;
  };
  if (may_be(Side::left, equality.first) && may_be(Side::right, equality.second)) return equality.second;
  return may_be(Side::right, equality.first) && may_be(Side::left, equality.second) ? equality.first : nullptr;
}

}  // namespace

void SelectBinder::bind_join(const sql::JoinClause& clause) {
  bind_source(clause.right);
  if (select_->sources.back().is_lateral()) return;
  BoundJoin& join = select_->sources.back().join;
  join.kind = kKindOfJoinType[static_cast<size_t>(clause.join_type)];
  join.keeps_left_order = clause.join_type == sql::JoinType::Cross;
  if (clause.join_type == sql::JoinType::Cross) return;

  join.on = bind_on(*clause.on);
  auto has_key = [&] {
    const SourceMap sources(select_->sources, slots());
    auto is_key = [&](const BoundPtr& test) { return !!sources.key_operands(*test, select_->sources.size() - 1); };
    return std::ranges::any_of(join.on, is_key);
  };
  if (join.kind == JoinKind::semi || join.kind == JoinKind::anti) {
    if (!has_key()) throw Error{ErrorKind::unsupported, "No equijoin condition found in JOIN ON clause"};
    return columns_.remove_last();
  }
  if (join.kind != JoinKind::inner && join.kind != JoinKind::left && !has_key())
    throw Error{ErrorKind::unsupported, "Non-equality joins currently support INNER JOIN and LEFT JOIN"};
  show_key(*clause.on, join.kind);
}

Conditions SelectBinder::bind_on(const sql::SqlExpr& on) {
  std::vector<Operands> equalities;
  list_equalities(on, equalities);
  std::vector<const sql::SqlExpr*> right_operands;
  for (const Operands& equality : equalities) right_operands.push_back(operand_of_right_side(equality, columns_));

  ExprBindHooks over_pairs = hooks_for(Clause::rows);
  over_pairs.outside = [&](const sql::SqlExpr& expr) {
    if (std::ranges::count(right_operands, &expr)) return bind_value(expr, Clause::right_operand);
    return bind_outside(expr, Clause::rows);
  };
  return conjuncts(bind_condition(on, {}, over_pairs, context()));
}

/// Decides how `*` shows the right column of the first equality between a column of each side.
void SelectBinder::show_key(const sql::SqlExpr& on, JoinKind kind) {
  std::vector<Operands> equalities;
  list_equalities(on, equalities);
  for (auto [first, second] : equalities) {
    const sql::SqlExpr* right = operand_of_right_side({first, second}, columns_);
    if (!right || !first->is<sql::Column>() || !second->is<sql::Column>()) continue;
    const sql::Name& key = right->as<sql::Column>()->name;
    bool left_out = kind == JoinKind::inner || (kind == JoinKind::left && key.table.empty());
    return columns_.show_key(key.column, !left_out);
  }
}

}  // namespace quorvane
