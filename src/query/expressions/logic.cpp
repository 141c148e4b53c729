#include "query/expressions/logic.h"

#include <algorithm>

#include "query/expressions/kernel.h"
#include "query/expressions/subset.h"

namespace quorvane {
namespace {

using Needs = Filter::Needs;
using Words = std::vector<uint64_t>;

void add_to(Filter& whole, Filter part) {
  if (part.needs != whole.needs && part.tests.size() + part.parts.size() != 1)
    return whole.parts.push_back(std::move(part));
  std::ranges::move(part.tests, std::back_inserter(whole.tests));
  std::ranges::move(part.parts, std::back_inserter(whole.parts));
}

/// An AND, which a false operand decides, or an OR, which a true one decides. Undecided rows are called open.
class Junction final : public BoundExpr {
 public:
  Junction(Needs needs, std::vector<BoundPtr> operands)
      : BoundExpr(arrow::boolean(), std::move(operands)),
        needs_(needs),
        cheap_(std::ranges::all_of(this->operands(), &BoundExpr::is_cheap)) {}

  Needs needs() const { return needs_; }
  bool is_cheap() const override { return cheap_; }

  std::optional<Filter> as_filter() const override {
    Filter whole{.needs = needs_};
    for (const BoundPtr& operand : operands()) {
      std::optional<Filter> part = operand->as_filter();
      if (!part) return std::nullopt;
      add_to(whole, std::move(*part));
    }
    return whole;
  }

 private:
  /// Calls `step` for one operand after the other, as long as some rows are open.
  void while_open(const Block& block, const uint64_t* open, auto step) const {
    for (size_t i = 0; i < operands().size(); ++i) {
      if (i % 1024 == 1023) block.context.check_cancelled();
      int64_t open_rows = count_bits(open, block.rows.count);
      if (open_rows == 0) return;
      step(*operands()[i], open_rows);
    }
  }

  /// A mask does not distinguish false from NULL, so here a NULL decides an AND too.
  void compute_mask(const Block& block, uint64_t* open) const override {
    set_all_bits(open, block.rows.count);
    Words passing(words_for_bits(block.rows.count));
    while_open(block, open, [&](const BoundExpr& operand, int64_t open_rows) {
      if (operand.is_cheap() && open_rows > block.rows.count / 8)
        operand.mask(block, passing.data());
      else
        Subset(block, open).test(operand, passing.data());
      for (size_t i = 0; i < passing.size(); ++i) open[i] &= needs_ == Needs::all ? passing[i] : ~passing[i];
    });
    if (needs_ == Needs::any) flip_bits(open, block.rows.count);
  }

  ArrayPtr compute(const Block& block) const override {
    int64_t rows = block.rows.count;
    Bitmap open(rows, true);
    Bitmap known(rows, true);
    while_open(block, open.words(), [&](const BoundExpr& operand, int64_t) {
      Subset subset(block, open.words());
      decide(*operand.values_or_one(subset.block()), subset, rows, open.words(), known.words());
    });
    if (needs_ == Needs::any) flip_bits(open.words(), rows);
    return make_array(type(), rows, open.buffer(), known.buffer());
  }

  /// Closes the rows that the values decide. Rows that stay open with a NULL are marked as unknown.
  [[gnu::noinline]] void decide(const arrow::Array& values, const Subset& subset, int64_t rows, uint64_t* open,
                                uint64_t* known) const {
    Words own(words_for_bits(subset.size())), is_true(words_for_bits(rows)), is_valid(words_for_bits(rows));
    write_true_bits(values, subset.size(), own.data());
    subset.spread(own.data(), is_true.data());
    set_all_bits(own.data(), subset.size());
    clear_null_bits(values, subset.size(), own.data());
    subset.spread(own.data(), is_valid.data());
    for (size_t i = 0; i < is_true.size(); ++i) {
      uint64_t decided = needs_ == Needs::any ? is_true[i] : is_valid[i] & ~is_true[i];
      known[i] = (known[i] & (is_valid[i] | ~open[i])) | decided;
      open[i] &= ~decided;
    }
  }

  Needs needs_;
  bool cheap_;
};

const Junction* as_junction(const BoundExpr& condition, Needs needs) {
  const auto* junction = dynamic_cast<const Junction*>(&condition);
  return junction && junction->needs() == needs ? junction : nullptr;
}

BoundPtr make_junction(Needs needs, std::vector<BoundPtr> conditions) {
  if (conditions.empty()) return make_constant(Value::boolean(needs == Needs::all));
  if (conditions.size() == 1) return conditions[0];
  std::vector<BoundPtr> operands;
  for (BoundPtr& condition : conditions) {
    if (as_junction(*condition, needs))
      std::ranges::copy(condition->operands(), std::back_inserter(operands));
    else
      operands.push_back(std::move(condition));
  }
  return fold_constants(std::make_shared<Junction>(needs, std::move(operands)));
}

}  // namespace

BoundPtr make_and(std::vector<BoundPtr> conditions) { return make_junction(Needs::all, std::move(conditions)); }

BoundPtr make_or(std::vector<BoundPtr> conditions) { return make_junction(Needs::any, std::move(conditions)); }

std::vector<BoundPtr> disjuncts(const BoundPtr& condition) {
  return as_junction(*condition, Needs::any) ? condition->operands() : std::vector{condition};
}

std::vector<BoundPtr> conjuncts(const BoundPtr& condition) {
  return as_junction(*condition, Needs::all) ? condition->operands() : std::vector{condition};
}

}  // namespace quorvane
