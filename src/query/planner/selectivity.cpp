#include "query/planner/selectivity.h"

#include <algorithm>

#include "query/ast/forms.h"

namespace quorvane {
namespace {

using enum sql::BinaryOperator;

constexpr double kEqualitySelectivity = 0.01;
constexpr double kRangeSelectivity = 0.33;
constexpr double kUnknownSelectivity = 0.5;

double as_fraction(double number) { return std::clamp(number, 0.0, 1.0); }

double selectivity_of_list(const sql::In& in) { return std::min(in.values.size() * kEqualitySelectivity, 0.5); }

const ColumnStats* stats_of(const TableStats& stats, std::string_view column) {
  auto found = stats.columns.find(std::string(column));
  return found == stats.columns.end() ? nullptr : &found->second;
}

/// Returns where the number lies between the column's extremes, which differ.
double interpolate(const ColumnStats& column, double x) {
  return as_fraction((x - *column.min_numeric) / (*column.max_numeric - *column.min_numeric));
}

double fraction_below(const ColumnStats& column, double x) {
  double total = 0, below = 0;
  for (const HistogramBucket& bucket : column.histogram) total += bucket.count;
  if (total == 0) return interpolate(column, x);
  for (const auto& [lower, upper, count] : column.histogram) {
    if (x < upper) return (x > lower ? below + (x - lower) / (upper - lower) * count : below) / total;
    below += count;
  }
  return 1;
}

double range_selectivity(const ColumnStats& column, sql::BinaryOperator op, double x) {
  if (!column.min_numeric || !column.max_numeric) return kRangeSelectivity;
  if (*column.min_numeric >= *column.max_numeric) return op == Le || op == Ge;
  const double below = fraction_below(column, x);
  return op == Lt || op == Le ? below : 1 - below;
}

double equality_selectivity(const ColumnStats& column, const Value& literal, uint64_t rows) {
  const std::string text = value_to_text(literal);
  for (const auto& [common, count] : column.most_common)
    if (common == text) return as_fraction(count / std::max<double>(rows, 1));
  return column.ndv > 0 ? 1.0 / column.ndv : kEqualitySelectivity;
}

double comparison_selectivity(const sql::SqlExpr& expr, sql::BinaryOperator op, const TableStats& stats) {
  const auto test = sql::as_literal_comparison(expr);
  const ColumnStats* column = test ? stats_of(stats, test->column) : nullptr;
  if (op == Eq) return column ? equality_selectivity(*column, test->literal, stats.row_count) : kEqualitySelectivity;
  if (op == NotEq && (!test || test->is_mirrored)) return kUnknownSelectivity;
  if (op == NotEq) return 1 - (column && column->ndv > 0 ? 1.0 / column->ndv : kEqualitySelectivity);
  if (!column || !test->literal.is_number()) return kRangeSelectivity;
  return range_selectivity(*column, test->op, test->literal.to_double());
}

double chain_selectivity(const sql::SqlExpr& expr, const sql::BinaryOp& chain, const TableStats& stats) {
  const sql::BinaryOperator op = chain.rest.front().op;
  if (chain.precedence() == sql::Precedence::Comparison) return comparison_selectivity(expr, op, stats);
  if (op != And && op != Or) return kUnknownSelectivity;
  double kept = estimate_selectivity(*chain.first, stats);
  for (const sql::Operation& next : chain.rest) {
    const double other = estimate_selectivity(*next.operand, stats);
    kept = as_fraction(op == And ? kept * other : kept + other - kept * other);
  }
  return kept;
}

double between_selectivity(const sql::Between& between, const TableStats& stats) {
  const ColumnStats* column = stats_of(stats, between.column.column);
  const auto *low = between.low->as<sql::Literal>(), *high = between.high->as<sql::Literal>();
  const bool has_span = column && column->min_numeric && column->min_numeric < column->max_numeric;
  if (!has_span || !low || !high || !low->value.is_number() || !high->value.is_number()) return 0.15;
  return as_fraction(interpolate(*column, high->value.to_double()) - interpolate(*column, low->value.to_double()));
}

double null_selectivity(const sql::IsNull& test, const TableStats& stats) {
  double nulls = 0.05;
  if (const ColumnStats* column = stats_of(stats, test.column.column))
    nulls = stats.row_count > 0 ? as_fraction(static_cast<double>(column->null_count) / stats.row_count) : 0;
  return test.negated ? 1 - nulls : nulls;
}

}  // namespace

void summarize_predicate(const sql::SqlExpr& expr, PredicateSummary& summary) {
  auto add = [&](std::vector<std::string_view>& columns, std::string_view column, double selectivity) {
    columns.push_back(column);
    summary.selectivity *= selectivity;
  };
  if (const auto test = sql::as_literal_comparison(expr)) {
    if (test->op == Eq) return add(summary.equality_columns, test->column, kEqualitySelectivity);
    if (test->op != NotEq) add(summary.range_columns, test->column, 0.3);
  } else if (auto* in = expr.as<sql::In>()) {
    add(summary.equality_columns, in->column.column, selectivity_of_list(*in));
  } else if (auto* between = expr.as<sql::Between>()) {
    add(summary.range_columns, between->column.column, 0.2);
  } else if (auto* chain = expr.as<sql::BinaryOp>(); chain && chain->precedence() <= sql::Precedence::And) {
    summarize_predicate(*chain->first, summary);
    for (const auto& [op, operand] : chain->rest) {
      summarize_predicate(*operand, summary);
      if (op != Or) continue;
      summary.has_or = true;
      summary.selectivity = as_fraction(summary.selectivity * 2);
    }
  }
}

double estimate_selectivity(const sql::SqlExpr& expr, const TableStats& stats) {
  return expr.visit(sql::Overloaded{
      [&](const sql::BinaryOp& chain) { return chain_selectivity(expr, chain, stats); },
      [&](const sql::UnaryOp& unary) {
        return unary.op == sql::UnaryOperator::Not ? 1 - estimate_selectivity(*unary.expr, stats) : kUnknownSelectivity;
      },
      [&](const sql::In& in) {
        const auto distinct = distinct_count(&stats, in.column.column);
        return distinct ? as_fraction(in.values.size() / *distinct) : selectivity_of_list(in);
      },
      [&](const sql::Between& between) { return between_selectivity(between, stats); },
      [&](const sql::IsNull& test) { return null_selectivity(test, stats); },
      [](const sql::Like&) { return 0.1; },
      [](const auto&) { return kUnknownSelectivity; },
  });
}

std::optional<double> distinct_count(const TableStats* stats, std::string_view name) {
  const ColumnStats* column = stats ? stats_of(*stats, name) : nullptr;
  return column && column->ndv > 0 ? std::optional<double>(column->ndv) : std::nullopt;
}

}  // namespace quorvane
