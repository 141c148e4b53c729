// Selectivity estimation: the fraction of a table's rows that a condition keeps. It reads the condition as it was
// written, and assumes that predicates are independent.
#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "query/ast/expression.h"
#include "storage/statistics/statistics_file.h"

namespace quorvane {

/// The columns that a condition tests, as often and in the order that it names them.
struct PredicateSummary {
  std::vector<std::string_view> equality_columns;  // Tested by = and IN.
  std::vector<std::string_view> range_columns;     // Tested by <, <=, >, >= and BETWEEN.
  double selectivity = 1;                          // A rule of thumb, for tables without statistics.
  bool has_or = false;
};

/// Adds the condition to the summary, which refers to it from then on.
void summarize_predicate(const sql::SqlExpr&, PredicateSummary&);

/// Estimates from distinct counts, most common values and histograms.
double estimate_selectivity(const sql::SqlExpr&, const TableStats&);

/// Returns the distinct count of a column, if the statistics have one.
std::optional<double> distinct_count(const TableStats*, std::string_view column);

}  // namespace quorvane
