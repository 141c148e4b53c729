// Predicates are the leaves of conditions: comparisons, IN, LIKE, REGEXP and IS NULL. Each tests the values of its
// operands, defines the result for a NULL operand, and can be negated.
#pragma once

#include "query/expressions/kernel.h"

namespace quorvane {

/// Says what a NULL operand gives before NOT is applied.
enum class OnNull { unknown, fails };

class Predicate : public BoundExpr {
 public:
  std::optional<Filter> as_filter() const final;

 protected:
  Predicate(std::vector<BoundPtr> operands, OnNull on_null, bool negated)
      : BoundExpr(arrow::boolean(), std::move(operands)), on_null_(on_null), negated_(negated) {}

  bool negated() const { return negated_; }

  /// Sets the bits of the rows that pass; all bits start clear. The bits of rows with a NULL are ignored.
  virtual void test(const Arguments&, uint64_t* bits) const = 0;

  /// Returns the values of the first operand that pass, if a scan can test for them.
  virtual std::optional<Accepted> accepted() const { return std::nullopt; }

 private:
  ArrayPtr compute(const Block&) const final;
  ArrayPtr result_of(const Arguments&) const;

  OnNull on_null_;
  bool negated_;
};

BoundPtr make_is_null(BoundPtr operand, bool negated);

/// Negates a condition into which NOT cannot be pushed down.
BoundPtr make_not(BoundPtr condition);

}  // namespace quorvane
