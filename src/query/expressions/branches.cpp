#include "query/expressions/branches.h"

#include <algorithm>

#include "data/concatenate.h"
#include "data/take_rows.h"
#include "query/expressions/casts.h"
#include "query/expressions/comparison.h"
#include "query/expressions/kernel.h"
#include "query/expressions/scope.h"
#include "query/expressions/subset.h"

namespace quorvane {
namespace {

/// Distributes the rows of a block over branches and merges their results. A row is open until a branch takes it.
class Branching {
 public:
  explicit Branching(const Block& block)
      : block_(block), open_(block.rows.count, true), sources_(block.rows.count, kNoRow) {}

  Subset open_rows() const { return Subset(block_, open_.words()); }

  /// Computes the branch for the rows whose bits are set, and closes them.
  void take(const BoundExpr& branch, const uint64_t* bits) {
    Subset rows(block_, bits);
    if (rows.size() == 0) return;
    add(branch.values_or_one(rows.block()), rows);
    close(bits);
  }

  void take_rest(const BoundExpr& branch) { take(branch, open_.words()); }

  /// Computes the branch for all open rows, and closes those where it isn't NULL.
  void take_unless_null(const BoundExpr& branch) {
    Subset rows = open_rows();
    if (rows.size() == 0) return;
    add(branch.values_or_one(rows.block()), rows);
    close_unless_null(rows);
  }

  [[gnu::noinline]] ArrayPtr finish(const TypePtr& type) const {
    if (parts_.empty()) return make_null_array(type, 1);
    if (parts_.size() == 1 && parts_[0]->length() == block_.rows.count) return parts_[0];
    return refer_to_rows(concatenate(type, parts_, block_.context), sources_);
  }

 private:
  [[gnu::noinline]] void add(ArrayPtr values, const Subset& rows) {
    RowSelection places = rows.places();
    uint32_t step = values->length() > 1;
    for (int64_t i = 0; i < places.count; ++i) sources_[places[i]] = values_so_far_ + i * step;
    values_so_far_ += values->length();
    parts_.push_back(std::move(values));
  }

  void close(const uint64_t* bits) {
    for (size_t i = 0; i < words_for_bits(block_.rows.count); ++i) open_.words()[i] &= ~bits[i];
  }

  [[gnu::noinline]] void close_unless_null(const Subset& rows) {
    Bitmap valid(rows.size(), true), closing(block_.rows.count, false);
    clear_null_bits(*parts_.back(), rows.size(), valid.words());
    rows.spread(valid.words(), closing.words());
    close(closing.words());
  }

  const Block& block_;
  Bitmap open_;
  std::vector<ArrayPtr> parts_;
  std::vector<uint32_t> sources_;  // For each row, the position of its value in the concatenation of the parts.
  uint32_t values_so_far_ = 0;
};

/// A CASE expression. Its operands are the results, then the conditions or candidates, then the subject, if any.
class Case final : public BoundExpr {
 public:
  /// `matches` compare the subject, as column 0, with a candidate, as column 1.
  Case(TypePtr type, std::vector<BoundPtr> operands, size_t results, size_t conditions, std::vector<BoundPtr> matches)
      : BoundExpr(std::move(type), std::move(operands)),
        results_(results),
        conditions_(conditions),
        matches_(std::move(matches)) {}

  std::optional<CaseBranches> branches() const {
    const auto first = operands().begin();
    CaseBranches parts{.conditions = {first + results_, first + results_ + conditions_},
                       .results = {first, first + conditions_},
                       .otherwise = results_ > conditions_ ? first[conditions_] : make_null(type())};
    if (matches_.empty()) return parts;
    const BoundPtr& subject = operands().back();
    if (!subject->column()) return std::nullopt;
    for (BoundPtr& candidate : parts.conditions) candidate = make_comparison(subject, Comparator::equal, candidate);
    return parts;
  }

 private:
  ArrayPtr compute(const Block& block) const override {
    ArrayPtr subject = matches_.empty() ? nullptr : operands().back()->values(block);
    Branching branching(block);
    std::vector<uint64_t> passing(words_for_bits(block.rows.count));
    for (size_t i = 0; i < conditions_; ++i) {
      Subset open = branching.open_rows();
      if (open.size() == 0) break;
      const BoundExpr& condition = *operands()[results_ + i];
      if (subject)
        match(*matches_[i], *subject, condition.values(open.block()), open, block.context, passing.data());
      else
        open.test(condition, passing.data());
      branching.take(*operands()[i], passing.data());
    }
    if (results_ > conditions_) branching.take_rest(*operands()[conditions_]);
    return branching.finish(type());
  }

  [[gnu::noinline]] static void match(const BoundExpr& comparison, const arrow::Array& subject, ArrayPtr candidates,
                                      const Subset& open, CallContext& context, uint64_t* passing) {
    BatchScope pairs({take_rows(subject, open.places()), std::move(candidates)});
    Bitmap equal(open.size(), false);
    comparison.mask({pairs, {0, open.size()}, context}, equal.words());
    open.spread(equal.words(), passing);
  }

  size_t results_;
  size_t conditions_;
  std::vector<BoundPtr> matches_;
};

class Coalesce final : public BoundExpr {
 public:
  Coalesce(TypePtr type, std::vector<BoundPtr> operands) : BoundExpr(std::move(type), std::move(operands)) {}

 private:
  ArrayPtr compute(const Block& block) const override {
    Branching branching(block);
    for (const BoundPtr& operand : operands()) branching.take_unless_null(*operand);
    return branching.finish(type());
  }
};

/// Converts the branches to their common type and returns it.
TypePtr unify(std::vector<BoundPtr>& branches) {
  TypePtr type = common_type(branches);
  for (BoundPtr& branch : branches) branch = convert(std::move(branch), type);
  return type;
}

BoundPtr make_case(BoundPtr subject, std::vector<BoundPtr> matches, const std::vector<BoundPtr>& conditions,
                   std::vector<BoundPtr> operands) {
  size_t results = operands.size();
  TypePtr type = unify(operands);
  operands.insert(operands.end(), conditions.begin(), conditions.end());
  if (subject) operands.push_back(std::move(subject));
  return fold_constants(
      std::make_shared<Case>(type, std::move(operands), results, conditions.size(), std::move(matches)));
}

}  // namespace

BoundPtr make_case(std::vector<BoundPtr> conditions, std::vector<BoundPtr> results) {
  return make_case(nullptr, {}, conditions, std::move(results));
}

BoundPtr make_simple_case(BoundPtr subject, std::vector<BoundPtr> candidates, std::vector<BoundPtr> results) {
  auto as_column = [](int number, const BoundPtr& side) {
    return side->constant() ? side : make_column(number, side->type());
  };
  std::vector<BoundPtr> matches;
  for (const BoundPtr& candidate : candidates)
    matches.push_back(make_comparison(as_column(0, subject), Comparator::equal, as_column(1, candidate)));
  return make_case(std::move(subject), std::move(matches), candidates, std::move(results));
}

std::optional<CaseBranches> case_branches(const BoundExpr& expression) {
  const auto* node = dynamic_cast<const Case*>(&expression);
  return node ? node->branches() : std::nullopt;
}

BoundPtr make_coalesce(std::vector<BoundPtr> values) {
  TypePtr type = unify(values);
  return fold_constants(std::make_shared<Coalesce>(std::move(type), std::move(values)));
}

}  // namespace quorvane
