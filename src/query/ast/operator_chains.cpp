#include "query/ast/operator_chains.h"

#include <algorithm>

namespace quorvane::sql {
namespace {

const BinaryOp* as_run_of(Precedence precedence, const ExprPtr& expr) {
  const auto* run = expr->as<BinaryOp>();
  return run && run->precedence() == precedence ? run : nullptr;
}

std::vector<Operation> melt_operands(const BinaryOp& run) {
  std::vector<Operation> melted;
  for (const auto& [op, operand] : run.rest) {
    const BinaryOp* inner = as_run_of(run.precedence(), operand);
    melted.push_back({op, inner ? inner->first : operand});
    if (inner) melted.insert(melted.end(), inner->rest.begin(), inner->rest.end());
  }
  return melted;
}

/// Returns the query if it is a run that can go on, having no clauses of its own.
UnionStatement* as_open_run(SqlStatement& query) {
  auto* run = std::get_if<UnionStatement>(&query.kind);
  return run && run->order_by.empty() && !run->limit && !run->offset ? run : nullptr;
}

bool is_union_all(const SetOperation& operation) { return operation.set_op == SetOp::Union && operation.all; }

}  // namespace

ExprPtr make_run(BinaryOp run) {
  const Precedence precedence = run.precedence();
  const auto is_run = [&](const Operation& operation) { return as_run_of(precedence, operation.operand) != nullptr; };
  if (precedence <= Precedence::And && std::ranges::any_of(run.rest, is_run)) run.rest = melt_operands(run);
  if (const BinaryOp* head = as_run_of(precedence, run.first); head && precedence != Precedence::Comparison) {
    run.rest.insert(run.rest.begin(), head->rest.begin(), head->rest.end());
    run.first = ExprPtr(head->first);
  }
  return make_expr(std::move(run));
}

ExprPtr make_binary(ExprPtr left, BinaryOperator op, ExprPtr right) {
  BinaryOp run{std::move(left), {}};
  run.rest.push_back({op, std::move(right)});
  return make_run(std::move(run));
}

void append_set_operation(SqlStatement& query, SetOp set_op, bool all, SqlStatement&& right) {
  if (!as_open_run(query)) query = UnionStatement{as_select(std::move(query)), {}, {}, {}, {}};
  UnionStatement& run = *as_open_run(query);
  SetOperation& operation = run.rest.emplace_back(SetOperation{set_op, all, {}});
  const UnionStatement* tail = as_open_run(right);
  if (tail && is_union_all(operation) && std::ranges::all_of(tail->rest, is_union_all)) {
    operation.operand = tail->first;
    run.rest.insert(run.rest.end(), tail->rest.begin(), tail->rest.end());
  } else {
    operation.operand = as_select(std::move(right));
  }
}

std::shared_ptr<SelectStatement> as_select(SqlStatement&& query) {
  if (auto* select = std::get_if<SelectStatement>(&query.kind))
    return std::make_shared<SelectStatement>(std::move(*select));
  const auto select = std::make_shared<SelectStatement>();
  select->columns.push_back({All{}});
  select->from = FromItem{Subquery{make_statement(std::move(query)), "query"}};
  return select;
}

}  // namespace quorvane::sql
