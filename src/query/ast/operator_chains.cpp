#include "query/ast/operator_chains.h"

#include <algorithm>

namespace quorvane::sql {
namespace {

const BinaryOp* as_chain_of(Precedence precedence, const ExprPtr& expr) {
  const auto* chain = expr->as<BinaryOp>();
  return chain && chain->precedence() == precedence ? chain : nullptr;
}

std::vector<Operation> flatten_operands(const BinaryOp& chain) {
  std::vector<Operation> flattened;
  for (const auto& [op, operand] : chain.rest) {
    const BinaryOp* inner = as_chain_of(chain.precedence(), operand);
    flattened.push_back({op, inner ? inner->first : operand});
    if (inner) flattened.insert(flattened.end(), inner->rest.begin(), inner->rest.end());
  }
  return flattened;
}

/// Returns the query if it is a chain of set operations that can be extended, having no ORDER BY, LIMIT or OFFSET.
UnionStatement* as_open_chain(SqlStatement& query) {
  auto* chain = std::get_if<UnionStatement>(&query.kind);
  return chain && chain->order_by.empty() && !chain->limit && !chain->offset ? chain : nullptr;
}

bool is_union_all(const SetOperation& operation) { return operation.set_op == SetOp::Union && operation.all; }

}  // namespace

ExprPtr make_chain(BinaryOp chain) {
  const Precedence precedence = chain.precedence();
  const auto is_chain = [&](const Operation& operation) {
    return as_chain_of(precedence, operation.operand) != nullptr;
  };
  if (precedence <= Precedence::And && std::ranges::any_of(chain.rest, is_chain)) chain.rest = flatten_operands(chain);
  if (const BinaryOp* head = as_chain_of(precedence, chain.first); head && precedence != Precedence::Comparison) {
    chain.rest.insert(chain.rest.begin(), head->rest.begin(), head->rest.end());
    chain.first = ExprPtr(head->first);
  }
  return make_expr(std::move(chain));
}

ExprPtr make_binary(ExprPtr left, BinaryOperator op, ExprPtr right) {
  BinaryOp chain{std::move(left), {}};
  chain.rest.push_back({op, std::move(right)});
  return make_chain(std::move(chain));
}

void append_set_operation(SqlStatement& query, SetOp set_op, bool all, SqlStatement&& right) {
  if (!as_open_chain(query)) query = UnionStatement{as_select(std::move(query)), {}, {}, {}, {}};
  UnionStatement& chain = *as_open_chain(query);
  SetOperation& operation = chain.rest.emplace_back(SetOperation{set_op, all, {}});
  const UnionStatement* tail = as_open_chain(right);
  if (tail && is_union_all(operation) && std::ranges::all_of(tail->rest, is_union_all)) {
    operation.operand = tail->first;
    chain.rest.insert(chain.rest.end(), tail->rest.begin(), tail->rest.end());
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
