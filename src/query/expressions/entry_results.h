// Evaluation on dictionary-encoded text. An expression that reads only one text column is evaluated once for each
// dictionary entry, and once for NULL, instead of once for each row. The results are the same either way.
#pragma once

#include <memory>
#include <mutex>

#include "query/expressions/bound_expr.h"

namespace quorvane {

/// Caches the results for the most recently seen dictionaries. Any number of threads may use it.
class EntryResults {
 public:
  EntryResults(const BoundExpr& expression, int column) : expression_(expression), column_(column) {}

  /// These behave like the functions of BoundExpr, even if the column is not dictionary-encoded.
  ArrayPtr values(const Block&) const;
  void mask(const Block&, uint64_t* bits) const;

 private:
  struct Dictionary;
  struct Results;

  /// Returns null if the expression must be evaluated row by row.
  std::shared_ptr<const Results> results_for(const arrow::Array& column, CallContext&) const;
  std::shared_ptr<Dictionary> recall(const std::shared_ptr<arrow::ArrayData>& entries) const;
  Results compute(const arrow::Array& entries, CallContext&) const;

  const BoundExpr& expression_;
  int column_;
  mutable std::mutex mutex_;
  mutable std::vector<std::shared_ptr<Dictionary>> recent_;  // Guarded by mutex_; the most recent is last.
};

}  // namespace quorvane
