// Runs an expression that reads nothing but one column of text once for each entry of that column's
// dictionary, and once for NULL, instead of once for each row. The answers are the same either way.
#pragma once

#include <memory>
#include <mutex>

#include "query/expressions/bound_expr.h"

namespace quorvane {

/// Remembers the results for the dictionaries seen last. Any number of threads may use it.
class EntryResults {
 public:
  EntryResults(const BoundExpr& expression, int column) : expression_(expression), column_(column) {}

  /// These do what the functions of BoundExpr do, also where the column isn't a dictionary.
  ArrayPtr values(const Block&) const;
  void mask(const Block&, uint64_t* bits) const;

 private:
  struct Dictionary;
  struct Results;

  /// Returns null if the rows must be computed singly.
  std::shared_ptr<const Results> results_for(const arrow::Array& column, CallContext&) const;
  std::shared_ptr<Dictionary> recall(const std::shared_ptr<arrow::ArrayData>& entries) const;
  Results compute(const arrow::Array& entries, CallContext&) const;

  const BoundExpr& expression_;
  int column_;
  mutable std::mutex mutex_;
  mutable std::vector<std::shared_ptr<Dictionary>> recent_;
};

}  // namespace quorvane
