#include "base/strings.h"
#include "query/ast/print.h"

namespace quorvane::sql {
namespace {

char sign_of(BinaryOperator op) {
  if (op < BinaryOperator::Add) return '?';
  return "+-*/%"[static_cast<int>(op) - static_cast<int>(BinaryOperator::Add)];
}

void append_display_text(std::string& text, const SqlExpr& expr) {
  expr.visit(Overloaded{
      [&](const Column& column) { text += column.name.text(); },
      [&](const Literal& literal) { text += debug_text(literal.value); },
      [&](const BinaryOp& chain) {
        append_display_text(text, *chain.first);
        for (const auto& [op, operand] : chain.rest) append_display_text(text += {' ', sign_of(op), ' '}, *operand);
      },
      [&](const Function& call) {
        text += ascii_upper(call.name) + '(';
        for (const ExprPtr& argument : call.args) {
          append_display_text(text += &argument == &call.args.front() ? "" : ", ", *argument);
        }
        text += ')';
      },
      [&](const Cast& cast) {
        append_display_text(text += "CAST(", *cast.expr);
        text.append(" AS ").append(traits(cast.data_type).name) += ')';
      },
      [&](const Paren& paren) {
        append_display_text(text += '(', *paren.expr);
        text += ')';
      },
      [&](const auto&) { text += debug_text(expr); },
  });
}

}  // namespace

std::string expr_display_text(const SqlExpr& expr) {
  std::string text;
  append_display_text(text, expr);
  return text;
}

std::string aggregate_literal_text(const Value& value) {
  return value.is_string() ? concat('\'', value.as_bytes(), '\'') : value_to_text(value);
}

std::string aggregate_display_text(const Aggregate& item) {
  const auto* literal = item.argument ? item.argument->as<Literal>() : nullptr;
  const std::string argument = literal         ? aggregate_literal_text(literal->value)
                               : item.argument ? expr_display_text(*item.argument)
                                               : "*";
  return concat(aggregate_name(item.func), '(', item.distinct ? "DISTINCT " : "", argument, ')');
}

}  // namespace quorvane::sql
