#include "query/expressions/predicate.h"

namespace quorvane {
namespace {

class IsNotNull final : public Predicate {
 public:
  IsNotNull(BoundPtr operand, bool negated) : Predicate({std::move(operand)}, OnNull::fails, negated) {}

  bool is_cheap() const override { return operands()[0]->column() && operands()[0]->kind() != Kind::text; }

 private:
  void test(const Arguments& arguments, uint64_t* bits) const override { set_all_bits(bits, arguments.rows); }
  std::optional<Accepted> accepted() const override { return AnyValue{}; }
};

}  // namespace

std::optional<Filter> Predicate::as_filter() const {
  const BoundExpr& tested = *operands()[0];
  std::optional<Accepted> values = tested.column() ? accepted() : std::nullopt;
  if (!values) return std::nullopt;
  bool is_blob = tested.type()->id() == arrow::Type::LARGE_BINARY;
  if (is_blob && !std::holds_alternative<AnyValue>(*values)) return std::nullopt;
  return Filter{.tests = {{*tested.column(), std::move(*values), negated_, on_null_ == OnNull::fails && negated_}}};
}

ArrayPtr Predicate::compute(const Block& block) const { return result_of(Arguments(*this, block)); }

[[gnu::noinline]] ArrayPtr Predicate::result_of(const Arguments& arguments) const {
  BoolWriter out(arguments.rows);
  test(arguments, out.words());
  if (on_null_ == OnNull::fails) clear_null_bits(arguments[0], arguments.rows, out.words());
  if (negated_) flip_bits(out.words(), arguments.rows);
  return out.finish(on_null_ == OnNull::unknown ? valid_in_all(arguments).buffer() : nullptr);
}

BoundPtr make_is_null(BoundPtr operand, bool negated) {
  return fold_constants(std::make_shared<IsNotNull>(std::move(operand), !negated));
}

BoundPtr make_not(BoundPtr condition) {
  return make_call(arrow::boolean(), {std::move(condition)}, [](const Arguments& arguments) {
    BoolWriter out(arguments.rows);
    write_true_bits(arguments[0], arguments.rows, out.words());
    flip_bits(out.words(), arguments.rows);
    return out.finish(valid_in_all(arguments).buffer());
  });
}

}  // namespace quorvane
