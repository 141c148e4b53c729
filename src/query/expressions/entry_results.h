// Evaluation on dictionary-encoded text. An expression that reads nothing but text columns is evaluated once for each
// combination of their dictionary entries and NULL, instead of once for each row. The results are the same either way.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "query/expressions/bound_expr.h"

namespace quorvane {

/// Caches the results for the most recently seen dictionaries. Any number of threads may use it.
class EntryResults {
 public:
  /// More columns than these hardly ever have few enough combinations.
  static constexpr size_t kMostColumns = 8;

  /// The columns are all that the expression reads, ascending.
  EntryResults(const BoundExpr& expression, std::vector<int> columns);

  const std::vector<int>& columns() const { return columns_; }

  /// These behave like the functions of BoundExpr. An expression of several columns may decline, with null or false:
  /// its operands then have their own chance.
  ArrayPtr values(const Block&) const;
  bool mask(const Block&, uint64_t* bits) const;

 private:
  using Arrays = std::vector<ArrayPtr>;
  struct Domain;
  struct Results;

  /// Returns no arrays if there are several columns, unless all are dictionaries with few combinations.
  Arrays read_columns(const Block&) const;

  /// Returns null if the expression must be evaluated row by row.
  std::shared_ptr<const Results> results_for(const Arrays& columns, CallContext&) const;
  std::shared_ptr<Domain> recall(const Arrays& columns) const;
  Results compute(const Arrays& columns, CallContext&) const;

  const BoundExpr& expression_;
  const std::vector<int> columns_;
  mutable std::atomic<bool> declines_;  // For several columns. Once set, no block reads them in vain again.
  mutable std::mutex mutex_;
  mutable std::vector<std::shared_ptr<Domain>> recent_;  // Guarded by mutex_; the most recent is last.
};

}  // namespace quorvane
