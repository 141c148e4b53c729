#include "query/expressions/bind.h"

#include "base/stack.h"
#include "query/ast/forms.h"
#include "query/ast/print.h"
#include "query/ast/select.h"
#include "query/expressions/arithmetic.h"
#include "query/expressions/branches.h"
#include "query/expressions/casts.h"
#include "query/expressions/comparison.h"
#include "query/expressions/functions/arrays.h"
#include "query/expressions/functions/function.h"
#include "query/expressions/like.h"
#include "query/expressions/logic.h"
#include "query/expressions/membership.h"
#include "query/expressions/pattern.h"
#include "query/expressions/predicate.h"
#include "query/expressions/spelled_constant.h"
#include "query/expressions/variables.h"

namespace quorvane {
namespace {

using sql::Precedence;
using sql::SqlExpr;

/// Returns the text by which an aggregate is known, or nothing for any other call.
std::optional<std::string> aggregate_key(const sql::Function& call) {
  std::string name = ascii_upper(call.name);
  bool distinct = name == sql::kCountDistinct;
  if (!distinct && !sql::find_aggregate(name)) return std::nullopt;
  std::string argument = "*";
  if (!call.args.empty()) {
    if (const auto* column = call.args[0]->as<sql::Column>()) argument = column->name.text();
    const auto* literal = call.args[0]->as<sql::Literal>();
    if (literal && (literal->value.is_string() || literal->value.is_integer()))
      argument = value_to_text(literal->value);
  }
  return distinct ? concat("COUNT(DISTINCT ", argument, ')') : concat(name, '(', argument, ')');
}

[[noreturn, gnu::noinline]] void refuse_function(const sql::Function& call) {
  if (std::optional<std::string> key = aggregate_key(call))
    throw Error{ErrorKind::not_found, "Aggregate column '", *key, "' not found in result"};
  throw Error{ErrorKind::unsupported, "Unsupported function: ", call.name};
}

[[noreturn, gnu::noinline]] void refuse_value(const SqlExpr& expr) {
  if (expr.is<sql::FtsScore>())
    throw Error{ErrorKind::invalid_data,
                "FTS_SCORE() was not resolved; initialise FTS and provide MATCH() or an explicit query"};
  throw Error{ErrorKind::unsupported, "Unsupported expression type: ", sql::debug_text(expr)};
}

[[noreturn, gnu::noinline]] void refuse_condition(const SqlExpr& expr) {
  if (expr.is<sql::Function>()) throw Error{ErrorKind::invalid_data, "Predicate function must return BOOLEAN"};
  if (expr.is<sql::UnaryOp>()) throw Error{ErrorKind::unsupported, "Unsupported unary operator in predicate"};
  if (const auto* chain = expr.as<sql::BinaryOp>())
    throw Error{ErrorKind::invalid_input, "Unsupported comparison operator: ", sql::debug_text(chain->rest.back().op)};
  if (expr.is<sql::FtsScore>())
    throw Error{ErrorKind::invalid_data, "FTS_SCORE() is numeric and cannot be used as a predicate directly"};
  throw Error{ErrorKind::unsupported, "Unsupported expression type in predicate: ", sql::debug_text(expr)};
}

[[noreturn, gnu::noinline]] void refuse_subquery() {
  throw Error{ErrorKind::unsupported, "Subqueries require storage path - use evaluate_predicate_with_storage"};
}

/// Returns the x of CASE x WHEN …, so that it is evaluated only once. Returns null for a searched CASE, and if x is a
/// column, which costs nothing to read again.
const SqlExpr* subject_of(const sql::Case& node) {
  const SqlExpr* subject = nullptr;
  for (const auto& [when, then] : node.when_then) {
    const auto* chain = when->as<sql::BinaryOp>();
    if (!chain || chain->rest[0].op != sql::BinaryOperator::Eq || (subject && chain->first.get() != subject))
      return nullptr;
    subject = chain->first.get();
  }
  return node.when_then.size() > 1 && !subject->is<sql::Column>() ? subject : nullptr;
}

/// The recursive binder, with a function for each kind of node. The recursion is as deep as the tree, so no function
/// is inlined into another: every stack frame then holds only its own variables.
class Binder {
 public:
  Binder(std::span<const ScopeColumn> columns, const ExprBindHooks& hooks, CallContext& context)
      : columns_(columns), hooks_(hooks), context_(context) {}

  [[gnu::noinline]] BoundPtr value(const SqlExpr& expr, Place place = Place::expression) const {
    check_stack_room();
    if (BoundPtr known = bind_by_hook(expr)) return known;
    if (const auto* node = expr.as<sql::Column>()) return column(node->name, place);
    if (BoundPtr tested = own_condition(expr, false)) return tested;
    return expr.visit([&](const auto& node) {
      if constexpr (requires { value_of(node); }) return value_of(node);
      refuse_value(expr);
      return BoundPtr();
    });
  }

  /// Binds the condition or its negation. NOT is pushed down to the leaves by De Morgan's laws.
  [[gnu::noinline]] BoundPtr condition(const SqlExpr& expr, bool negated) const {
    check_stack_room();
    BoundPtr bound = bind_by_hook(expr);
    if (!bound) {
      if (const auto* inner = expr.as<sql::Paren>()) return condition(*inner->expr, negated);
      if (BoundPtr tested = own_condition(expr, negated)) return tested;
      if (sql::subquery_of(expr)) refuse_subquery();
      if (const auto* chain = expr.as<sql::BinaryOp>()) operands_of(*chain);  // Their errors come first.
      if (const auto* call = expr.as<sql::Function>()) bound = value_of(*call);
    }
    if (expr.is<sql::ScalarSubquery>() && bound->kind() != Kind::boolean) return make_is_null(bound, !negated);
    if (!bound || bound->kind() != Kind::boolean) refuse_condition(expr);
    return negated ? make_not(std::move(bound)) : bound;
  }

 private:
  BoundPtr bind_by_hook(const SqlExpr& expr) const { return hooks_.outside ? hooks_.outside(expr) : nullptr; }

  [[gnu::noinline]] BoundPtr column(const sql::Name& name, Place place) const {
    if (BoundPtr known = hooks_.column ? hooks_.column(name, place) : nullptr) return known;
    if (std::optional<int> number = find_column(columns_, name)) return make_column(*number, columns_[*number].type);
    throw unknown_column(place, name.text());
  }

  BoundPtr tested(const sql::Name& name) const { return column(name, Place::tested); }

  std::string_view name_in_messages(const sql::Name& name) const {
    return hooks_.over_stored_table ? std::string_view(name.column) : "";
  }

  /// Binds a node that is a condition by its syntax, such as a comparison. Returns null for any other node.
  BoundPtr own_condition(const SqlExpr& expr, bool negated) const {
    return expr.visit([&](const auto& node) {
      if constexpr (requires { condition_of(node, negated); }) return condition_of(node, negated);
      return BoundPtr();
    });
  }

  [[gnu::noinline]] BoundPtr condition_of(const sql::BinaryOp& chain, bool negated) const {
    if (chain.precedence() > Precedence::Comparison) return nullptr;
    return chain.precedence() == Precedence::Comparison ? comparison(chain, negated) : junction(chain, negated);
  }

  [[gnu::noinline]] BoundPtr junction(const sql::BinaryOp& chain, bool negated) const {
    std::vector<BoundPtr> operands;
    operands.push_back(condition(*chain.first, negated));
    for (const sql::Operation& next : chain.rest) operands.push_back(condition(*next.operand, negated));
    if ((chain.precedence() == Precedence::And) != negated) return make_and(std::move(operands));
    return make_or(merge_equalities(std::move(operands)));
  }

  [[gnu::noinline]] BoundPtr comparison(const sql::BinaryOp& chain, bool negated) const {
    std::vector<BoundPtr> sides = operands_of(chain);
    static_assert(int(sql::BinaryOperator::Ge) == int(Comparator::greater_or_equal), "both list them in one order");
    const auto* named = sql::without_parens(*chain.first).as<sql::Column>();
    if (!named) named = sql::without_parens(*chain.rest[0].operand).as<sql::Column>();
    return make_comparison(std::move(sides[0]), static_cast<Comparator>(chain.rest[0].op), std::move(sides[1]), negated,
                           named ? name_in_messages(named->name) : "");
  }

  BoundPtr condition_of(const sql::UnaryOp& node, bool negated) const {
    return node.op == sql::UnaryOperator::Not ? condition(*node.expr, !negated) : nullptr;
  }

  [[gnu::noinline]] BoundPtr condition_of(const sql::Like& node, bool negated) const {
    return make_like(tested(node.column), node.pattern, node.negated != negated);
  }

  [[gnu::noinline]] BoundPtr condition_of(const sql::Regexp& node, bool negated) const {
    return make_regexp(tested(node.column), node.pattern, node.negated != negated);
  }

  [[gnu::noinline]] BoundPtr condition_of(const sql::In& node, bool negated) const {
    BoundPtr operand = tested(node.column);
    std::vector<Value> spelled;
    if (operand->kind() == Kind::text && !node.spellings.empty()) {
      spelled = node.values;
      for (const auto& [position, text] : node.spellings) spelled[position] = Value::string(text);
    }
    return make_in_list(std::move(operand), spelled.empty() ? node.values : spelled, node.negated != negated,
                        name_in_messages(node.column));
  }

  [[gnu::noinline]] BoundPtr condition_of(const sql::Between& node, bool negated) const {
    BoundPtr operand = tested(node.column), low = value(*node.low), high = value(*node.high);
    return make_between(operand, std::move(low), std::move(high), node.negated != negated,
                        name_in_messages(node.column));
  }

  [[gnu::noinline]] BoundPtr condition_of(const sql::IsNull& node, bool negated) const {
    return make_is_null(tested(node.column), node.negated != negated);
  }

  std::vector<BoundPtr> operands_of(const sql::BinaryOp& chain) const {
    std::vector<BoundPtr> operands;
    operands.push_back(value(*chain.first));
    for (const sql::Operation& next : chain.rest) operands.push_back(value(*next.operand));
    return operands;
  }

  [[gnu::noinline]] BoundPtr value_of(const sql::BinaryOp& chain) const {
    std::vector<sql::BinaryOperator> operators;
    for (const sql::Operation& next : chain.rest) operators.push_back(next.op);
    return make_arithmetic(operands_of(chain), std::move(operators));
  }

  [[gnu::noinline]] BoundPtr value_of(const sql::Case& node) const {
    std::vector<BoundPtr> results, tests;
    for (const auto& [when, then] : node.when_then) results.push_back(value(*then));
    if (node.else_expr) results.push_back(value(*node.else_expr));
    const SqlExpr* shared = subject_of(node);
    BoundPtr subject = shared ? value(*shared) : nullptr;
    for (const auto& [when, then] : node.when_then)
      tests.push_back(subject ? value(*when->as<sql::BinaryOp>()->rest[0].operand) : condition(*when, false));
    if (subject) return make_simple_case(std::move(subject), std::move(tests), std::move(results));
    return make_case(std::move(tests), std::move(results));
  }

  [[gnu::noinline]] BoundPtr value_of(const sql::Function& call) const {
    const ScalarFunction* function = find_function(call.name);
    if (!function) refuse_function(call);
    auto bind_argument = [this](const SqlExpr& argument) { return value(argument); };
    return bind_call(*function, call, bind_argument, context_);
  }

  [[gnu::noinline]] BoundPtr value_of(const sql::ArrayIndex& node) const {
    BoundPtr array = value(*node.array);
    return make_array_index(std::move(array), value(*node.index));
  }

  [[gnu::noinline]] BoundPtr value_of(const sql::ArrayLiteral& node) const {
    return make_constant(Value::fixed_list(std::vector<float>(node.values.begin(), node.values.end())));
  }

  [[gnu::noinline]] BoundPtr value_of(const sql::Variable& node) const {
    return make_constant(lookup_session_variable(node.name).value_or(Value()));
  }

  [[gnu::noinline]] BoundPtr value_of(const sql::Cast& node) const {
    return make_cast(value(*node.expr), node.data_type);
  }

  [[gnu::noinline]] BoundPtr value_of(const sql::UnaryOp& node) const { return make_negation(value(*node.expr)); }

  [[gnu::noinline]] BoundPtr value_of(const sql::Literal& node) const {
    return node.spelling ? make_spelled_constant(node.value, *node.spelling) : make_constant(node.value);
  }

  BoundPtr value_of(const sql::Paren& node) const { return value(*node.expr); }

  std::span<const ScopeColumn> columns_;
  const ExprBindHooks& hooks_;
  CallContext& context_;
};

}  // namespace

BoundPtr bind_expression(const SqlExpr& expr, std::span<const ScopeColumn> columns, const ExprBindHooks& hooks,
                         CallContext& context) {
  return Binder(columns, hooks, context).value(expr, hooks.place);
}

BoundPtr bind_condition(const SqlExpr& expr, std::span<const ScopeColumn> columns, const ExprBindHooks& hooks,
                        CallContext& context) {
  return Binder(columns, hooks, context).condition(expr, false);
}

}  // namespace quorvane
